# For all tests, read by ctest. In Mesa 22.3 the threads that draw OpenGL without a graphics card sometimes destroy a program's
# memory when the processor is busy: a program draws alone then, which takes the tests no longer.
set(ENV{LP_NUM_THREADS} 0)
# Tests name these folders to shells, which would write, and remove, something else.
foreach(folder "${CMAKE_CURRENT_LIST_DIR}" "$ENV{TMPDIR}")
  if(folder MATCHES "[^A-Za-z0-9_/.+-]")
    message(FATAL_ERROR "No test was started, for not all of them can work in ${folder}. ./test gets round that.")
  endif()
endforeach()
