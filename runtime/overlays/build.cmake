find_package(Python3 REQUIRED COMPONENTS Interpreter)

# What code includes that is compiled on players' machines, and the name that stands for all of it.
set(generated_code_headers)
foreach(folder base board bus geometry processor processor/recompiled widescreen)
  file(GLOB found CONFIGURE_DEPENDS ${folder}/*.h)
  list(APPEND generated_code_headers ${found})
endforeach()
set(OVERLAY_INTERFACE_HEADER ${CMAKE_CURRENT_BINARY_DIR}/interface/overlay_interface.h)
set(OVERLAY_INTERFACE_COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/cmake/overlay_interface.py)
set(overlay_includes processor/recompiled/overlay_binding.h processor/recompiled/instruction_forms.h)
add_custom_command(OUTPUT ${OVERLAY_INTERFACE_HEADER}
                   COMMAND ${OVERLAY_INTERFACE_COMMAND} ${OVERLAY_INTERFACE_HEADER} ${CMAKE_C_COMPILER} ${CMAKE_CURRENT_SOURCE_DIR}
                           ${overlay_includes}
                   DEPENDS ${generated_code_headers} ${CMAKE_SOURCE_DIR}/cmake/overlay_interface.py VERBATIM)
target_sources(processor PRIVATE ${OVERLAY_INTERFACE_HEADER})
target_include_directories(processor PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/interface)
set(OVERLAY_INTERFACE_HEADER ${OVERLAY_INTERFACE_HEADER} PARENT_SCOPE)

# Compiled overlays, loaded while the game runs, find these names in the program.
set(overlay_symbols ${CMAKE_CURRENT_SOURCE_DIR}/processor/recompiled/overlay_symbols.txt)
target_link_options(runtime INTERFACE LINKER:--dynamic-list=${overlay_symbols}
                    LINKER:--undefined=pass_known_rounds) # also where no linked code calls it
set_property(TARGET runtime PROPERTY INTERFACE_LINK_DEPENDS ${overlay_symbols})
