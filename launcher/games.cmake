# The game program for each disc that the build holds, as the launcher brings it into the player's folder, and the
# catalogue's rows of these discs.
find_package(Python3 REQUIRED COMPONENTS Interpreter)
set(catalogue ${CMAKE_CURRENT_BINARY_DIR}/catalogue)
set(disc_files ${GAME_DISCS})
list(FILTER disc_files INCLUDE REGEX "/")
add_custom_command(OUTPUT ${catalogue}/built_game.h ${catalogue}/folders.txt ${catalogue}/game.txt
                          ${catalogue}/launcher.desktop
                   COMMAND ${Python3_EXECUTABLE} ${CMAKE_CURRENT_SOURCE_DIR}/catalogue.py $<TARGET_FILE:disc_facts>
                           ${GAME_DESCRIBED} ${catalogue} ${GAME_DISCS}
                   DEPENDS catalogue.py disc_facts ${GAME_FOLDER}/game.toml ${disc_files} COMMENT "Discs of the launcher's catalogue" VERBATIM)
set(desktop_entry ${LAUNCHER_FOLDER}/share/applications/PindleDashmireRecompiled.desktop)
add_custom_command(OUTPUT ${desktop_entry} COMMAND ${CMAKE_COMMAND} -E copy ${catalogue}/launcher.desktop ${desktop_entry}
                   DEPENDS ${catalogue}/launcher.desktop VERBATIM)
add_custom_target(launcher_catalogue DEPENDS ${catalogue}/built_game.h ${desktop_entry})
add_custom_target(launcher_games ALL
                  COMMAND ${CMAKE_COMMAND} "-DPROGRAMS=${GAME_PROGRAMS}" -DNAMES=${catalogue}/folders.txt
                          -DSHARED=${GAME_FOLDER} -DVERSION=${PROJECT_VERSION} -DRECOMPILER=$<TARGET_FILE:recompiler>
                          -DTO=${LAUNCHER_FOLDER}/share/games/pindle_dashmire
                          -P ${CMAKE_CURRENT_SOURCE_DIR}/package_game.cmake
                  DEPENDS ${catalogue}/folders.txt COMMENT "Game programs of the launcher's package" VERBATIM)
add_dependencies(launcher_games game_folder launcher_catalogue)
add_dependencies(launcher_program launcher_games)
