# add_disc(NAME OUTPUT disc.cue LINES "file SYSTEM.CNF path" ... [DEPENDS files and targets])
# makes a disc image of what the lines describe; tools/disc_maker/main.cpp lists them. The paths are absolute.
function(add_disc name)
  cmake_parse_arguments(arg "" "OUTPUT" "LINES;DEPENDS" ${ARGN})
  list(JOIN arg_LINES "\n" lines)
  set(description ${CMAKE_CURRENT_BINARY_DIR}/${name}.disc)
  file(GENERATE OUTPUT ${description} CONTENT "${lines}\n")
  add_custom_command(OUTPUT ${arg_OUTPUT} COMMAND disc_maker ${description} ${arg_OUTPUT}
                     DEPENDS disc_maker ${description} ${arg_DEPENDS} COMMENT "Disc ${name}" VERBATIM)
  add_custom_target(${name} ALL DEPENDS ${arg_OUTPUT})
endfunction()
