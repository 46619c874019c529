# add_bios_module(NAME GUEST_PROGRAM TEXT [options]) compiles a BIOS image: the object library NAME, which makes the
# program that it is linked into hold the backend NAME, shown as TEXT.
# add_game_module(NAME GUEST_PROGRAM) compiles a guest program's code: the object library NAME, which makes the
# program that it is linked into hold that game.
# add_described_game_module(NAME FOLDER PARTS DEPENDENCIES) does the same for the executable in a folder with a game.toml,
# with the hooks and sites that this names, in so many source files.
set(GENERATED_PARTS 8)

# Runs the recompiler with the words of COMMAND, which leaves its sources, listed in `out`, in the folder NAME.
function(recompile out name parts)
  cmake_parse_arguments(arg "" "" "COMMAND;DEPENDS" ${ARGN})
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name})
  set(sources ${folder}/${name}.c)
  math(EXPR last "${parts} - 1")
  foreach(part RANGE ${last})
    list(APPEND sources ${folder}/${name}_${part}.c)
  endforeach()
  add_custom_command(
    OUTPUT ${sources}
    BYPRODUCTS ${folder}/${name}.h
    COMMAND recompiler ${arg_COMMAND} --out ${folder} --stem ${name} --parts ${parts}
    DEPENDS recompiler ${arg_DEPENDS}
    COMMENT "Recompiling ${name}"
    VERBATIM)
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

function(add_recompiled_code name parts)
  recompile(sources ${name} ${parts} ${ARGN})
  add_library(${name} OBJECT ${sources})
  target_link_libraries(${name} PUBLIC runtime_needs)
  # Twice as fast to compile as with -O3, and no slower to run. Functions that jump to others leave the stack to them.
  target_compile_options(${name} PRIVATE -O1 -foptimize-sibling-calls)
  set_target_properties(${name} PROPERTIES C_VISIBILITY_PRESET hidden
                                           GENERATED_FOLDER ${CMAKE_CURRENT_BINARY_DIR}/${name})
endfunction()

function(add_game_module name guest_program)
  get_target_property(exe ${guest_program} GUEST_IMAGE)
  add_recompiled_code(${name} ${GENERATED_PARTS} COMMAND game --exe ${exe} DEPENDS ${guest_program} ${exe})
endfunction()

function(add_described_game_module name game_folder parts dependencies)
  add_recompiled_code(${name} ${parts} COMMAND game --folder ${game_folder} DEPENDS ${dependencies})
endfunction()

function(add_bios_module name guest_program text)
  get_target_property(image ${guest_program} GUEST_IMAGE)
  add_recompiled_code(${name} ${GENERATED_PARTS} COMMAND bios --image ${image} --name ${text} --linked ${ARGN}
                      DEPENDS ${guest_program} ${image})
endfunction()
