# The game program itself, in the folder a player could copy away.
add_executable(game_program ${CMAKE_CURRENT_SOURCE_DIR}/frontend/main.cpp)
set_target_properties(game_program PROPERTIES OUTPUT_NAME Pindle_Dashmire_Recompiled
                      RUNTIME_OUTPUT_DIRECTORY ${GAME_FOLDER} BUILD_WITH_INSTALL_RPATH TRUE INSTALL_RPATH "$ORIGIN"
                      LINK_DEPENDS ${CMAKE_SOURCE_DIR}/cmake/copy_libraries.cmake)
target_link_libraries(game_program PRIVATE runtime openbios_module game_module)
add_custom_command(TARGET game_program POST_BUILD
                   COMMAND ${CMAKE_COMMAND} -DPROGRAM=$<TARGET_FILE:game_program> -DFOLDER=${GAME_FOLDER}
                           -DSDL_FOLDER=$<TARGET_FILE_DIR:SDL3::SDL3> -DCHDR_FOLDER=${chdr_folder} -P
                           ${CMAKE_SOURCE_DIR}/cmake/copy_libraries.cmake
                   COMMAND ${CMAKE_COMMAND} -E copy ${CMAKE_SOURCE_DIR}/assets/vantrel.png ${GAME_FOLDER}/assets/vantrel.png
                   VERBATIM)
add_dependencies(game_folder game_program)

# The mods that ship with it. Those of an earlier build go.
set(mods ${CMAKE_SOURCE_DIR}/assets/mods/bundled)
file(GLOB_RECURSE bundled CONFIGURE_DEPENDS ${mods}/*)
set(copied ${CMAKE_CURRENT_BINARY_DIR}/bundled_mods.stamp)
add_custom_command(OUTPUT ${copied}
                   COMMAND ${CMAKE_COMMAND} -E rm -rf ${GAME_FOLDER}/mods/bundled
                   COMMAND ${CMAKE_COMMAND} -E copy_directory ${mods} ${GAME_FOLDER}/mods/bundled
                   COMMAND ${CMAKE_COMMAND} -E touch ${copied} DEPENDS ${bundled} VERBATIM)
add_custom_target(bundled_mods ALL DEPENDS ${copied})
add_dependencies(game_folder bundled_mods)
