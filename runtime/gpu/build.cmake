target_compile_options(gpu PRIVATE -ffp-contract=off) # the same pixels on every processor
