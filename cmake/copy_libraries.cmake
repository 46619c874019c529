# cmake -DPROGRAM=... -DFOLDER=... -DSDL_FOLDER=... -DCHDR_FOLDER=... -P copy_libraries.cmake: copies the libraries that a player's machine may lack.
file(GLOB older ${FOLDER}/libSDL3.so* ${FOLDER}/libchdr.so* ${FOLDER}/libfmt.so*)
if(older)
  file(REMOVE ${older}) # the program would find these first
endif()
file(GET_RUNTIME_DEPENDENCIES EXECUTABLES ${PROGRAM} RESOLVED_DEPENDENCIES_VAR libraries
     DIRECTORIES ${CHDR_FOLDER} ${SDL_FOLDER} PRE_INCLUDE_REGEXES "^lib(SDL3|chdr|fmt)\\." PRE_EXCLUDE_REGEXES ".")
foreach(library ${libraries})
  file(COPY ${library} DESTINATION ${FOLDER} FOLLOW_SYMLINK_CHAIN)
endforeach()
