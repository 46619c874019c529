# The game program itself, in the folder a player could copy away.
add_executable(game_program ${CMAKE_CURRENT_SOURCE_DIR}/frontend/main.cpp)
set_target_properties(game_program PROPERTIES OUTPUT_NAME Pindle_Dashmire_Recompiled
                      RUNTIME_OUTPUT_DIRECTORY ${GAME_FOLDER})
target_link_libraries(game_program PRIVATE runtime)
add_dependencies(game_folder game_program)
