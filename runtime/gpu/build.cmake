# The same pixels on every processor, and row loops that the compiler can turn into vector code.
target_compile_options(gpu PRIVATE -ffp-contract=off -fno-trapping-math)
