#include "base/diagnostics.h"

#include "base/json_text.h"

#include <cmath>

void Diagnostics::begin(const char* name) {
    const char last = text.empty() ? '{' : text.back();
    if (last != '{' && last != '[' && last != ':') text += ',';
    if (!name) return;
    put_text(name);
    text += ':';
}

void Diagnostics::put_text(const char* value) { text += value ? '"' + json_escape(value) + '"' : "null"; }

void Diagnostics::put_number(double value) {
    text += std::isfinite(value) ? fmt::format("{:.6g}", value) : "null";
}
