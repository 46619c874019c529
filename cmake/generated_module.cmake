# add_bios_module(NAME GUEST_PROGRAM TEXT [options]) compiles a BIOS image: the object library NAME, which makes the
# program that it is linked into hold the backend NAME, shown as TEXT.
# add_game_module(NAME GUEST_PROGRAM) compiles a guest program's code: the object library NAME, which makes the
# program that it is linked into hold that game.
# add_described_game_module(NAME FOLDER PARTS DEPENDENCIES) does the same for the executable in a folder with a game.toml,
# with the hooks and sites that this names, in so many source files.
set(GENERATED_PARTS 8)

function(generated_sources out folder stem parts)
  set(sources ${folder}/${stem}.c)
  math(EXPR last "${parts} - 1")
  foreach(part RANGE ${last})
    list(APPEND sources ${folder}/${stem}_${part}.c)
  endforeach()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

function(add_generated_library name folder sources)
  add_library(${name} OBJECT ${sources})
  target_link_libraries(${name} PUBLIC runtime_needs)
  set_target_properties(${name} PROPERTIES C_VISIBILITY_PRESET hidden GENERATED_FOLDER ${folder})
endfunction()

function(add_game_module name guest_program)
  get_target_property(exe ${guest_program} GUEST_IMAGE)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name})
  generated_sources(sources ${folder} ${name} ${GENERATED_PARTS})
  add_custom_command(
    OUTPUT ${sources}
    BYPRODUCTS ${folder}/${name}.h
    COMMAND recompiler game --exe ${exe} --out ${folder} --stem ${name} --parts ${GENERATED_PARTS}
    DEPENDS recompiler ${guest_program} ${exe}
    COMMENT "Recompiling ${guest_program}"
    VERBATIM)
  add_generated_library(${name} ${folder} "${sources}")
endfunction()

function(add_described_game_module name game_folder parts dependencies)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name})
  generated_sources(sources ${folder} ${name} ${parts})
  add_custom_command(
    OUTPUT ${sources}
    BYPRODUCTS ${folder}/${name}.h
    COMMAND recompiler game --folder ${game_folder} --out ${folder} --stem ${name} --parts ${parts}
    DEPENDS recompiler ${dependencies}
    COMMENT "Recompiling the game in ${game_folder}"
    VERBATIM)
  add_generated_library(${name} ${folder} "${sources}")
endfunction()

function(add_bios_module name guest_program text)
  get_target_property(image ${guest_program} GUEST_IMAGE)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name})
  generated_sources(sources ${folder} ${name} ${GENERATED_PARTS})
  add_custom_command(
    OUTPUT ${sources}
    BYPRODUCTS ${folder}/${name}.h
    COMMAND recompiler bios --image ${image} --out ${folder} --stem ${name} --name ${text} --linked --parts
            ${GENERATED_PARTS} ${ARGN}
    DEPENDS recompiler ${guest_program} ${image}
    COMMENT "Recompiling ${guest_program}"
    VERBATIM)
  add_generated_library(${name} ${folder} "${sources}")
endfunction()
