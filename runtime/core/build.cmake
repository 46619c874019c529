target_compile_definitions(core PRIVATE PROGRAM_VERSION="${PROJECT_VERSION}")
