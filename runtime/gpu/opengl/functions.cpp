/*
 * Fills the table of OpenGL functions by name and stops at the first one not found, leaving those
 * after it unset.
 */
#include "gpu/opengl/functions.h"

GlFunctions gl;

bool gl_load_functions(void* (*find)(const char* name), const char** missing) {
#define LOAD(name)                                                                                           \
    gl.name = (decltype(gl.name))find("gl" #name);                                                           \
    if (!gl.name) return *missing = "gl" #name, false;
    GL_FUNCTIONS(LOAD)
#undef LOAD
    return true;
}
