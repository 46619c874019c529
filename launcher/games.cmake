# The game program for each disc that the game takes, as the launcher brings it into the player's folder. The compiled
# game runs from every one of them.
set(games ${LAUNCHER_FOLDER}/share/games/pindle_dashmire)
add_custom_target(launcher_games ALL
                  COMMAND ${CMAKE_COMMAND} -DFROM=${GAME_FOLDER} "-DTO=${games}/usa$<SEMICOLON>${games}/eur"
                          -P ${CMAKE_CURRENT_SOURCE_DIR}/package_game.cmake
                  COMMENT "Game program of the launcher's package" VERBATIM)
add_dependencies(launcher_games game_folder)
add_dependencies(launcher_program launcher_games)
