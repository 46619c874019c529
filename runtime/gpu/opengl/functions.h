// The OpenGL functions, loaded by name: the program starts on machines without OpenGL too.
// gl.Clear is glClear.
#pragma once

#define GL_GLEXT_PROTOTYPES // declared for their types; nothing links them
#include <GL/glcorearb.h>

// The one list of names, without their gl. F is a macro that the user passes in, and it is applied
// to each name: below it declares a pointer, in gl_load_functions it fetches one. A new function
// therefore needs just a line here, with a backslash unless it is the last. F(Clear) becomes a
// member Clear of glClear's type, and later a search for "glClear". Nothing stands between the
// entries, so F has to bring its own semicolon. No // comment fits inside, as it would swallow the
// joined lines after it.
#define GL_FUNCTIONS(F)                                                                                      \
    F(ActiveTexture)                                                                                         \
    F(AttachShader)                                                                                          \
    F(BindBuffer)                                                                                            \
    F(BindFramebuffer)                                                                                       \
    F(BindRenderbuffer)                                                                                      \
    F(BindTexture)                                                                                           \
    F(BindVertexArray)                                                                                       \
    F(BlendEquationSeparate)                                                                                 \
    F(BlendFuncSeparate)                                                                                     \
    F(BlitFramebuffer)                                                                                       \
    F(BufferData)                                                                                            \
    F(CheckFramebufferStatus)                                                                                \
    F(Clear)                                                                                                 \
    F(ClearColor)                                                                                            \
    F(ClearStencil)                                                                                          \
    F(ColorMask)                                                                                             \
    F(CompileShader)                                                                                         \
    F(CreateProgram)                                                                                         \
    F(CreateShader)                                                                                          \
    F(DeleteBuffers)                                                                                         \
    F(DeleteFramebuffers)                                                                                    \
    F(DeleteProgram)                                                                                         \
    F(DeleteRenderbuffers)                                                                                   \
    F(DeleteShader)                                                                                          \
    F(DeleteTextures)                                                                                        \
    F(DeleteVertexArrays)                                                                                    \
    F(Disable)                                                                                               \
    F(DrawBuffers)                                                                                           \
    F(DrawArrays)                                                                                            \
    F(Enable)                                                                                                \
    F(EnableVertexAttribArray)                                                                               \
    F(Finish)                                                                                                \
    F(FramebufferRenderbuffer)                                                                               \
    F(FramebufferTexture2D)                                                                                  \
    F(GenBuffers)                                                                                            \
    F(GenFramebuffers)                                                                                       \
    F(GenRenderbuffers)                                                                                      \
    F(GenTextures)                                                                                           \
    F(GenVertexArrays)                                                                                       \
    F(GetError)                                                                                              \
    F(GetIntegerv)                                                                                           \
    F(GetProgramInfoLog)                                                                                     \
    F(GetProgramiv)                                                                                          \
    F(GetShaderInfoLog)                                                                                      \
    F(GetShaderiv)                                                                                           \
    F(GetString)                                                                                             \
    F(GetUniformLocation)                                                                                    \
    F(IsTexture)                                                                                             \
    F(LinkProgram)                                                                                           \
    F(PixelStorei)                                                                                           \
    F(ReadBuffer)                                                                                            \
    F(ReadPixels)                                                                                            \
    F(RenderbufferStorage)                                                                                   \
    F(Scissor)                                                                                               \
    F(ShaderSource)                                                                                          \
    F(StencilFunc)                                                                                           \
    F(StencilMask)                                                                                           \
    F(StencilOp)                                                                                             \
    F(TexImage3D)                                                                                            \
    F(TexImage2D)                                                                                            \
    F(TexParameteri)                                                                                         \
    F(TexSubImage2D)                                                                                         \
    F(Uniform1f)                                                                                             \
    F(Uniform1i)                                                                                             \
    F(Uniform2f)                                                                                             \
    F(Uniform2i)                                                                                             \
    F(Uniform4f)                                                                                             \
    F(UseProgram)                                                                                            \
    F(VertexAttribIPointer)                                                                                  \
    F(VertexAttribPointer)                                                                                   \
    F(Viewport)

// One pointer for each name in the list, called like the function itself: gl.Clear(mask). Every
// entry is required, since loading fails as a whole when one is missing, so a function that the
// program could do without doesn't belong in the list. All of them are core by OpenGL 3.0. Old
// ones such as glClear come through the same search as new ones; on Windows wglGetProcAddress
// answers null for those of OpenGL 1.1, so a search has to look in the system's library for them
// as well.
struct GlFunctions {
// The & matters: decltype(glClear) is a function type, and the member would become a member
// function instead of a pointer. Taken from the header's declaration, the type has the right
// parameters, result and calling convention, so wrong arguments are found when compiling. The
// operand of decltype isn't evaluated, which is why no reference to the function reaches the
// linker. The prototypes must be switched on before the header is included, or these names
// wouldn't exist.
#define DECLARE(name) decltype(&gl##name) name;
    // A misspelt name stops the build here, as the header declares no such function; it doesn't
    // wait until the driver is asked. The order of the list is the order of the members and of
    // loading, so it also decides which name is reported when several are missing.
    GL_FUNCTIONS(DECLARE)
#undef DECLARE
};
// Being static, it starts with null pointers. Calls through it have to wait until
// gl_load_functions has answered true; after a false, the functions before the missing one are set
// and the rest are not. Like the functions themselves, the pointers work on the context that is
// current on the calling thread.
extern GlFunctions gl;

// False when the driver lacks one of them; `missing` then names it.
bool gl_load_functions(void* (*find)(const char* name), const char** missing);
