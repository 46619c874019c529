# Dear ImGui with its back-ends for SDL2 and OpenGL 3, from the sources that prepare.sh has fetched.
find_path(IMGUI_FOLDER imgui.cpp HINTS ENV CMAKE_PREFIX_PATH NO_DEFAULT_PATH REQUIRED)
add_library(imgui STATIC ${IMGUI_FOLDER}/imgui.cpp ${IMGUI_FOLDER}/imgui_draw.cpp ${IMGUI_FOLDER}/imgui_tables.cpp
                         ${IMGUI_FOLDER}/imgui_widgets.cpp ${IMGUI_FOLDER}/backends/imgui_impl_sdl2.cpp
                         ${IMGUI_FOLDER}/backends/imgui_impl_opengl3.cpp)
target_include_directories(imgui SYSTEM PUBLIC ${IMGUI_FOLDER})
target_compile_definitions(imgui PUBLIC IMGUI_DISABLE_DEMO_WINDOWS)
if(CMAKE_COMPILE_WARNING_AS_ERROR) # elsewhere a later version, which calls more of them obsolete, does as well
  target_compile_definitions(imgui PUBLIC IMGUI_DISABLE_OBSOLETE_FUNCTIONS)
endif()
target_compile_options(imgui PRIVATE -w)
target_link_libraries(imgui PUBLIC SDL2::SDL2 ${CMAKE_DL_LIBS})
