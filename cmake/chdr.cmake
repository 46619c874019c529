# libchdr ships no cmake package, and its own build leaves out the folder of its header.
find_path(CHDR_INCLUDE_DIR libchdr/chd.h REQUIRED)
find_library(CHDR_LIBRARY chdr REQUIRED)
add_library(chdr_library INTERFACE)
target_include_directories(chdr_library SYSTEM INTERFACE ${CHDR_INCLUDE_DIR})
target_link_libraries(chdr_library INTERFACE ${CHDR_LIBRARY})
