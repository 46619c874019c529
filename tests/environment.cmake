# For all tests, read by ctest. In Mesa 22.3 the threads that draw OpenGL without a graphics card sometimes destroy a program's
# memory when the processor is busy: a program draws alone then, which takes the tests no longer.
set(ENV{LP_NUM_THREADS} 0)
