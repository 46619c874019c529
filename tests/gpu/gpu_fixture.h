// Feeds packets to the GPU, and a back-end that writes down what it is asked to draw.
#pragma once

#include "board/forgiven.h"
#include "board/interrupts.h"
#include "gpu/gpu.h"
#include "gpu/gpu_state.h"
#include "gpu/renderer_backend.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <sstream>
#include <string>

inline u32 at(int x, int y) { return (u32)y << 16 | (x & 0xFFFF); }

inline void gp0(std::initializer_list<u32> words) {
    for (const u32 word : words) gpu_write_gp0(word);
}

inline void set_drawing_area(u32 x1, u32 y1, u32 x2, u32 y2) {
    gp0({0xE3000000 | y1 << 10 | x1, 0xE4000000 | y2 << 10 | x2});
}

class Gpu : public testing::Test {
  protected:
    Gpu() {
        active_backend = &software_backend;
        gpu_init();
        set_drawing_area(0, 0, 1023, 511);
    }
};

// One line of text a call, such as "flat_rect 0 0 16 16 7FFF"; colours and texture pages in hexadecimal.
class RecordedGpu : public Gpu {
  protected:
    static inline std::ostringstream calls;

    template <typename... Numbers> static void note(const char* name, Numbers... numbers) {
        calls << name;
        ((calls << ' ' << numbers), ...);
        calls << '\n';
    }
    static std::string hex(u32 value) {
        char text[16];
        std::snprintf(text, sizeof text, "%04X", value);
        return text;
    }
    static std::string taken() {
        const std::string text = calls.str();
        calls.str({});
        return text;
    }

    RendererBackend recorder = software_backend;

    RecordedGpu() {
        recorder.draw_flat_triangle = [](int x0, int y0, int x1, int y1, int x2, int y2, u16 colour) {
            note("flat", x0, y0, x1, y1, x2, y2, hex(colour));
        };
        recorder.draw_shaded_triangle = [](int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2,
                                           u16 c2) {
            note("shaded", x0, y0, hex(c0), x1, y1, hex(c1), x2, y2, hex(c2));
        };
        recorder.draw_textured_triangle = [](int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1,
                                             int x2, int y2, int u2, int v2, int clut_x, int clut_y,
                                             u32 page) {
            note("textured", x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x, clut_y, hex(page));
        };
        recorder.draw_flat_rect = [](int x, int y, int w, int h, u16 colour) {
            note("flat_rect", x, y, w, h, hex(colour));
        };
        recorder.draw_textured_rect = [](int x, int y, int w, int h, int u, int v, int clut_x, int clut_y,
                                         u32 page) {
            note("sprite", x, y, w, h, u, v, clut_x, clut_y, hex(page));
        };
        recorder.draw_textured_rect_uv = [](int x, int y, int w, int h, int u0, int v0, int u1, int v1,
                                            int clut_x, int clut_y, u32 page) {
            note("stretched_sprite", x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, hex(page));
        };
        recorder.draw_flat_line = [](int x0, int y0, int x1, int y1, u16 colour) {
            note("line", x0, y0, x1, y1, hex(colour));
        };
        recorder.draw_shaded_line = [](int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
            note("shaded_line", x0, y0, hex(c0), x1, y1, hex(c1));
        };
        recorder.fill_rect = [](int x, int y, int w, int h, u16 colour) {
            note("fill", x, y, w, h, hex(colour));
        };
        recorder.copy_rect = [](int sx, int sy, int dx, int dy, int w, int h) {
            note("copy", sx, sy, dx, dy, w, h);
        };
        recorder.set_precise_vertices = [](int valid, int x0, int y0, int x1, int y1, int x2, int y2) {
            if (valid)
                note("precise", x0 / 65536.0, y0 / 65536.0, x1 / 65536.0, y1 / 65536.0, x2 / 65536.0,
                     y2 / 65536.0);
        };
        recorder.set_vertex_depths = [](int valid, float w0, float w1, float w2) {
            if (valid) note("depths", w0, w1, w2);
        };
        active_backend = &recorder;
    }
};
