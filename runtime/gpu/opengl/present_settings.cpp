#include "gpu/opengl/present_settings.h"

#include <algorithm>
#include <cmath>

GlPresentSettings gl_present_settings;
static GlPresentSettings& settings = gl_present_settings;

template <typename Value> static void change(Value& setting, Value value) {
    settings.redraws += setting != value;
    setting = value;
}

// 0 for what is no number too.
static float unit(float value) { return std::isfinite(value) ? std::clamp(value, 0.0f, 1.0f) : 0; }

void gl_set_present_filter(u32 filter) {
    if (filter <= 3) change(settings.present_filter, filter);
}

void gl_set_scanlines(bool on, float strength) {
    change(settings.scanlines, on);
    change(settings.scanline_strength, unit(strength));
}

void gl_set_gamma(float gamma) {
    gamma = std::isfinite(gamma) ? std::clamp(gamma, 0.5f, 3.0f) : 1;
    change(settings.gamma, std::fabs(gamma - 1) <= 0.005f ? 1 : gamma);
}

void gl_set_fxaa(bool on) { change(settings.fxaa, on); }

void gl_set_upscaler(i32 mode, float sharpness) {
    change(settings.upscaler, mode == 1 || mode == 2 ? (u32)mode : 0);
    change(settings.upscaler_sharpness, unit(sharpness));
}

void gl_set_sharpen(float amount) { change(settings.sharpen, unit(amount)); }
void gl_set_stretch(bool on) { change(settings.stretch, on); }
void gl_set_fmv_fill(bool on) { change(settings.fmv_fill, on); }
