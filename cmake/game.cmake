# The game that the build holds: a program for each of its discs, since each has code of its own. GAME lists the discs. The
# first one's program stands in GAME_FOLDER. Without GAME it is the sample game, whose two discs have the same code.
set(GAME "" CACHE PATH "Disc images to compile the game from, one a region, or folders with its executable and game.toml")

# For the launcher: folders with a program, and for each its disc with the region, "-" where the disc tells it.
set(GAME_PROGRAMS)
set(GAME_DISCS)

# add_game(NAME FOLDER DISC) compiles the game on a disc, or in a folder with its game.toml, into a program.
function(add_game name folder disc)
  if(IS_DIRECTORY ${disc})
    set(source ${disc})
    file(GLOB description CONFIGURE_DEPENDS ${disc}/*)
  else()
    set(source ${CMAKE_BINARY_DIR}/${name})
    set(description ${source}/game.toml)
    add_custom_command(OUTPUT ${description} COMMAND recompiler describe --disc ${disc} --out ${source}
                       DEPENDS recompiler ${disc} COMMENT "Taking the game from ${disc}" VERBATIM)
  endif()
  add_described_game_module(${name}_module ${source} 64 "${description}")
  add_game_program(${name}_program ${folder} ${name}_module)
  put_description(${name} ${folder} ${source} "${description}")
endfunction()

# The program reads description and translations from its own folder. The empty .gitignore makes that the root of relative
# paths.
function(put_description name folder source files)
  add_custom_command(OUTPUT ${folder}/game.toml
                     COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}
                     COMMAND ${CMAKE_COMMAND} -E copy ${source}/game.toml ${folder}/game.toml
                     COMMAND ${CMAKE_COMMAND} -E touch ${folder}/.gitignore
                     COMMAND ${CMAKE_COMMAND} -DFROM=${source}/translations -DTO=${folder}/translations
                             -DLIST=${CMAKE_BINARY_DIR}/${name}_translations.txt -P ${CMAKE_SOURCE_DIR}/cmake/put_translations.cmake
                     DEPENDS ${files} VERBATIM)
  add_custom_target(${name}_description ALL DEPENDS ${folder}/game.toml)
  add_dependencies(game_folder ${name}_description)
endfunction()

if(GAME)
  set(number 1)
  foreach(disc ${GAME})
    if(number EQUAL 1)
      add_game(game ${GAME_FOLDER} ${disc})
      list(APPEND GAME_PROGRAMS ${GAME_FOLDER})
    else()
      add_game(game_${number} ${CMAKE_BINARY_DIR}/more_games/${number} ${disc})
      list(APPEND GAME_PROGRAMS ${CMAKE_BINARY_DIR}/more_games/${number})
    endif()
    list(APPEND GAME_DISCS ${disc} -)
    math(EXPR number "${number} + 1")
  endforeach()
else()
  add_library(game_module ALIAS sample_module)
  add_game_program(game_program ${GAME_FOLDER} game_module)
  put_description(game ${GAME_FOLDER} ${SAMPLE_FOLDER} ${SAMPLE_FOLDER}/game.toml)
  add_dependencies(game_folder sample_disc) # what ./run plays
  set(GAME_PROGRAMS ${GAME_FOLDER} ${GAME_FOLDER})
  set(GAME_DISCS ${SAMPLE_FOLDER}/sample.cue NTSC-U ${SAMPLE_FOLDER}/europe.cue PAL)
endif()
