#include "dash/textures.h"

#include "work/files.h"

#include <SDL.h>
#include <SDL_opengl.h>
#include <cstring>
#include <vector>

namespace cvf::hub {

static struct {
    decltype(&glViewport) Viewport;
    decltype(&glClearColor) ClearColor;
    decltype(&glClear) Clear;
    decltype(&glGenTextures) GenTextures;
    decltype(&glDeleteTextures) DeleteTextures;
    decltype(&glBindTexture) BindTexture;
    decltype(&glTexParameteri) TexParameteri;
    decltype(&glPixelStorei) PixelStorei;
    decltype(&glTexImage2D) TexImage2D;
    decltype(&glReadPixels) ReadPixels;
    decltype(&glReadBuffer) ReadBuffer;
    PFNGLGENERATEMIPMAPPROC GenerateMipmap;
    PFNGLGENFRAMEBUFFERSPROC GenFramebuffers;
    PFNGLBINDFRAMEBUFFERPROC BindFramebuffer;
    PFNGLFRAMEBUFFERTEXTURE2DPROC FramebufferTexture2D;
    PFNGLDELETEFRAMEBUFFERSPROC DeleteFramebuffers;
} gl;

template <typename Function> static bool Load(const char* name, Function& function) {
    function = (Function)SDL_GL_GetProcAddress(name);
    return function != nullptr;
}

bool LoadGraphics() {
    return Load("glViewport", gl.Viewport) && Load("glClearColor", gl.ClearColor) &&
           Load("glClear", gl.Clear) && Load("glGenTextures", gl.GenTextures) &&
           Load("glDeleteTextures", gl.DeleteTextures) && Load("glBindTexture", gl.BindTexture) &&
           Load("glTexParameteri", gl.TexParameteri) && Load("glPixelStorei", gl.PixelStorei) &&
           Load("glTexImage2D", gl.TexImage2D) && Load("glReadPixels", gl.ReadPixels) &&
           Load("glReadBuffer", gl.ReadBuffer) && Load("glGenerateMipmap", gl.GenerateMipmap) &&
           Load("glGenFramebuffers", gl.GenFramebuffers) && Load("glBindFramebuffer", gl.BindFramebuffer) &&
           Load("glFramebufferTexture2D", gl.FramebufferTexture2D) &&
           Load("glDeleteFramebuffers", gl.DeleteFramebuffers);
}

static TextureRef MakeTexture(int width, int height, const void* rgba, GLint shrink) {
    GLuint name = 0;
    gl.GenTextures(1, &name);
    gl.BindTexture(GL_TEXTURE_2D, name);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, shrink);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    return {name, width, height};
}

TextureRef CreateTexture(int width, int height, const void* rgba) {
    if (width < 1 || height < 1 || !rgba) return {};
    const TextureRef picture = MakeTexture(width, height, rgba, GL_LINEAR_MIPMAP_LINEAR);
    gl.GenerateMipmap(GL_TEXTURE_2D); // large pictures stand on small tiles, too
    return picture;
}

void DestroyTexture(TextureRef& picture) {
    const GLuint name = (GLuint)picture.texture;
    if (name) gl.DeleteTextures(1, &name);
    picture = {};
}

TextureRef DrawIntoTexture(int width, int height, const std::function<void()>& draw) {
    const TextureRef picture = MakeTexture(width, height, nullptr, GL_LINEAR);
    GLuint target = 0;
    gl.GenFramebuffers(1, &target);
    gl.BindFramebuffer(GL_FRAMEBUFFER, target);
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, (GLuint)picture.texture, 0);
    draw();
    gl.BindFramebuffer(GL_FRAMEBUFFER, 0);
    gl.DeleteFramebuffers(1, &target);
    return picture;
}

void ClearWindow(int width, int height) {
    gl.Viewport(0, 0, width, height);
    gl.ClearColor(0, 0, 0, 1);
    gl.Clear(GL_COLOR_BUFFER_BIT);
}

static void Put(std::vector<uint8_t>& bytes, uint32_t value, int count = 4) {
    for (int i = 0; i < count; i++) bytes.push_back((uint8_t)(value >> 8 * i));
}

// Rows from the bottom, as OpenGL gives them, padded to four bytes each.
bool SaveScreenshot(const char* path, int width, int height) {
    std::vector<uint8_t> pixels((size_t)width * (size_t)height * 4), file;
    gl.ReadBuffer(GL_BACK);
    gl.ReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    const uint32_t row = ((uint32_t)width * 3 + 3) / 4 * 4, size = row * (uint32_t)height;
    file = {'B', 'M'};
    for (uint32_t value : {54 + size, 0u, 54u, 40u, (uint32_t)width, (uint32_t)height}) Put(file, value);
    Put(file, 1, 2); // planes
    Put(file, 24, 2);
    for (uint32_t value : {0u, size, 0u, 0u, 0u, 0u}) Put(file, value);
    for (int y = 0; y < height; y++) {
        const uint8_t* pixel = &pixels[(size_t)y * (size_t)width * 4];
        for (int x = 0; x < width; x++, pixel += 4) file.insert(file.end(), {pixel[2], pixel[1], pixel[0]});
        file.resize(54 + (size_t)row * (size_t)(y + 1));
    }
    FILE* out = OpenFile(path, "wb");
    if (!out) return false;
    const bool written = fwrite(file.data(), 1, file.size(), out) == file.size();
    return fclose(out) == 0 && written;
}

} // namespace cvf::hub
