# libchdr ships no cmake package, and its own build leaves out the folder of its header.
find_path(LIBCHDR_HEADERS libchdr/chd.h REQUIRED)
find_library(LIBCHDR chdr REQUIRED)
add_library(chdr_library INTERFACE)
target_include_directories(chdr_library SYSTEM INTERFACE ${LIBCHDR_HEADERS})
target_link_libraries(chdr_library INTERFACE ${LIBCHDR})
get_filename_component(chdr_folder ${LIBCHDR} DIRECTORY)
