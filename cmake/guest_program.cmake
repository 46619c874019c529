# add_guest_program(NAME SOURCES a.c b.S ... [SCRIPT linker.ld] [FLAGS ...] [OUTPUT file])
# cross-compiles one program for the console's R3000 and leaves NAME.elf and its raw image, NAME.exe
# (or OUTPUT), in the current binary folder. The target NAME carries the properties GUEST_IMAGE and
# GUEST_ELF. Without SCRIPT the image is a PS-X EXE at 0x80010000 that can call the functions of
# guest/shared/bios_calls.h.
find_program(GUEST_CC mipsel-linux-gnu-gcc REQUIRED)
find_program(GUEST_OBJCOPY mipsel-linux-gnu-objcopy REQUIRED)
find_program(GUEST_NM mipsel-linux-gnu-nm REQUIRED)

set(GUEST_FLAGS -march=r3000 -mabi=32 -mfp32 -msoft-float -mno-abicalls -fno-pic -G0 -EL -O2 -ffreestanding
    -nostdlib -fno-stack-protector -fno-builtin -ffunction-sections -fdata-sections -fno-strict-aliasing
    -fwrapv -Wall -Wextra -Wno-unused-parameter -std=gnu11)
set(GUEST_SHARED ${CMAKE_SOURCE_DIR}/guest/shared)

function(add_guest_program name)
  cmake_parse_arguments(arg "" "SCRIPT;OUTPUT" "SOURCES;FLAGS" ${ARGN})
  if(NOT arg_SCRIPT)
    set(arg_SCRIPT ${GUEST_SHARED}/psx_exe.ld)
    list(PREPEND arg_SOURCES ${GUEST_SHARED}/psx_exe_start.S ${GUEST_SHARED}/bios_calls.S)
  endif()
  if(NOT arg_OUTPUT)
    set(arg_OUTPUT ${name}.exe)
  endif()
  set(elf ${CMAKE_CURRENT_BINARY_DIR}/${name}.elf)
  set(image ${CMAKE_CURRENT_BINARY_DIR}/${arg_OUTPUT})
  set(objects)
  foreach(source ${arg_SOURCES})
    get_filename_component(source ${source} ABSOLUTE)
    get_filename_component(stem ${source} NAME)
    set(object ${CMAKE_CURRENT_BINARY_DIR}/${name}.objects/${stem}.o)
    add_custom_command(
      OUTPUT ${object}
      COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_CURRENT_BINARY_DIR}/${name}.objects
      COMMAND ${GUEST_CC} ${GUEST_FLAGS} -I${GUEST_SHARED} -I${CMAKE_CURRENT_BINARY_DIR} ${arg_FLAGS} -MD -MF
              ${object}.d -c ${source} -o ${object}
      DEPENDS ${source}
      DEPFILE ${object}.d
      COMMENT "Guest ${name}: ${stem}")
    list(APPEND objects ${object})
  endforeach()
  add_custom_command(
    OUTPUT ${elf} ${image}
    COMMAND ${GUEST_CC} ${GUEST_FLAGS} -static -Wl,-T,${arg_SCRIPT} -Wl,--gc-sections -Wl,--build-id=none
            -Wl,-Map,${elf}.map ${objects} -o ${elf}
    COMMAND ${GUEST_OBJCOPY} -O binary ${elf} ${image}
    DEPENDS ${objects} ${arg_SCRIPT}
    COMMENT "Guest ${name}: ${arg_OUTPUT}"
    VERBATIM)
  add_custom_target(${name} ALL DEPENDS ${image})
  set_target_properties(${name} PROPERTIES GUEST_IMAGE ${image} GUEST_ELF ${elf})
endfunction()
