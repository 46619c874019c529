# The launcher as one file that players download and start, and what a release publishes.
set(RELEASE_FOLDER ${CMAKE_BINARY_DIR}/release)
set(RELEASE_TAG_PREFIX packages-v) # before the version; the launcher looks for it
set(APPIMAGE_RUNTIME ${CMAKE_BINARY_DIR}/appimage_runtime)
set(packaging ${CMAKE_CURRENT_LIST_DIR})

find_path(FUSE_HEADERS fuse_lowlevel.h PATH_SUFFIXES fuse3 REQUIRED) # squashfuse's header wants to find it
add_custom_command(OUTPUT ${APPIMAGE_RUNTIME}
                   COMMAND ${CMAKE_C_COMPILER} -std=gnu11 -Os -Wall -Wextra -fstack-protector-strong -D_FORTIFY_SOURCE=2
                           -static-pie -s -Wl,-z,now -Wl,--no-warnings -I${FUSE_HEADERS}
                           "-DPROGRAM=\"bin/$<TARGET_FILE_NAME:launcher_program>\"" -o ${APPIMAGE_RUNTIME}
                           ${packaging}/runtime.c -lsquashfuse_ll -lsquashfuse -lfuse3 -lz -lzstd
                   DEPENDS ${packaging}/runtime.c COMMENT "AppImage runtime" VERBATIM)
add_custom_target(packaging ALL DEPENDS ${APPIMAGE_RUNTIME})
include(${packaging}/notices.cmake)

set(appimage PindleDashmireRecompiled-${PROJECT_VERSION}-linux-x86_64.AppImage)
add_custom_target(appimage
                  COMMAND ${CMAKE_COMMAND} -E rm -rf ${RELEASE_FOLDER}
                  COMMAND ${CMAKE_COMMAND} -E make_directory ${RELEASE_FOLDER}
                  COMMAND ${packaging}/pack.sh ${APPIMAGE_RUNTIME} ${RELEASE_FOLDER}/${appimage} bin lib share
                  COMMAND ${CMAKE_COMMAND} -E chdir ${RELEASE_FOLDER} sha256sum ${appimage} > ${RELEASE_FOLDER}/SHA256SUMS.txt
                  WORKING_DIRECTORY ${LAUNCHER_FOLDER} VERBATIM)
add_dependencies(appimage packaging notices launcher_program)
file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/release_tag CONTENT ${RELEASE_TAG_PREFIX}${PROJECT_VERSION})
