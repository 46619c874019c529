# The game that the game program holds compiled. GAME names it: a disc image, or a folder with an executable and its
# game.toml; without one it is the sample game.
set(GAME "" CACHE PATH "Disc image to compile the game from, or a folder with its executable and game.toml")

if(NOT GAME)
  add_library(game_module ALIAS sample_module)
  set(game_source ${SAMPLE_FOLDER})
  set(game_description ${SAMPLE_FOLDER}/game.toml)
  add_dependencies(game_folder sample_disc) # what ./run plays
elseif(IS_DIRECTORY ${GAME})
  set(game_source ${GAME})
  file(GLOB game_description CONFIGURE_DEPENDS ${GAME}/*)
else()
  set(game_source ${CMAKE_BINARY_DIR}/game)
  set(game_description ${game_source}/game.toml)
  add_custom_command(OUTPUT ${game_description} COMMAND recompiler describe --disc ${GAME} --out ${game_source}
                     DEPENDS recompiler ${GAME} COMMENT "Taking the game from ${GAME}" VERBATIM)
endif()
if(GAME)
  add_described_game_module(game_module ${game_source} 64 "${game_description}")
endif()

set(copy_translations)
if(NOT GAME OR EXISTS ${game_source}/translations)
  set(copy_translations COMMAND ${CMAKE_COMMAND} -E copy_directory ${game_source}/translations ${GAME_FOLDER}/translations)
endif()

# The program reads the description and translations from its own folder. The empty .gitignore makes that the root of
# relative paths.
add_custom_command(OUTPUT ${GAME_FOLDER}/game.toml
                   COMMAND ${CMAKE_COMMAND} -E make_directory ${GAME_FOLDER}
                   COMMAND ${CMAKE_COMMAND} -E copy ${game_source}/game.toml ${GAME_FOLDER}/game.toml
                   COMMAND ${CMAKE_COMMAND} -E touch ${GAME_FOLDER}/.gitignore ${copy_translations}
                   DEPENDS ${game_description} VERBATIM)
add_custom_target(game_description ALL DEPENDS ${GAME_FOLDER}/game.toml)
add_dependencies(game_folder game_description)
