# The launcher's pictures: those of the maker, or frames of the game.
set(GAME_ART "" CACHE STRING "Folder or https address with header.png, grid.png, hero.png and logo.png; empty: from the game")
set(art ${LAUNCHER_FOLDER}/share/art)
add_executable(game_run $<TARGET_OBJECTS:guest_runner>)
target_link_libraries(game_run PRIVATE runtime openbios_module game_module)
if(IS_DIRECTORY "${GAME_ART}")
  file(GLOB own_art CONFIGURE_DEPENDS ${GAME_ART}/*)
endif()
# Made anew for another game, not for every change of the program that plays it.
add_custom_command(OUTPUT ${art}/header.png
                   COMMAND ${Python3_EXECUTABLE} ${CMAKE_CURRENT_SOURCE_DIR}/pictures.py $<TARGET_FILE:game_run>
                           ${catalogue}/game.txt ${font_folder}/NotoSans-BoldItalic.ttf "${GAME_ART}" ${art}
                   DEPENDS pictures.py ${catalogue}/game.txt ${own_art} COMMENT "Pictures of the launcher" VERBATIM)
add_custom_target(launcher_art ALL DEPENDS ${art}/header.png)
add_dependencies(launcher_art game_folder) # its BIOS
add_dependencies(launcher_program launcher_art)
