// The diagnostics file: one JSON object with what every part of the console knows about its run, for whoever
// hunts a fault. Each folder writes its own part in a function named after it; a further figure is a line
// there.
#pragma once

#include "base/types.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <string>
#include <type_traits>
#include <vector>

struct Hex { // shown as an address
    u32 value;
};

// Inside an object every value has a name, inside a list it has none (null).
class Diagnostics {
  public:
    static constexpr u32 NEWEST = 256; // records of a ring that are shown

    std::string text;
    bool at_rest = false; // the machine stands between two frames, and its own thread asks

    // add("first", 1, "second", Hex{2}, ...): numbers, truth values, texts and arrays of them.
    template <typename Value, typename... More>
    void add(const char* name, const Value& value, const More&... more) {
        begin(name);
        put(value);
        if constexpr (sizeof...(more) > 0) add(more...);
    }
    template <typename Members> void object(const char* name, const Members& members) {
        group(name, '{', '}', members);
    }
    template <typename Values> void list(const char* name, const Values& values) {
        group(name, '[', ']', values);
    }
    // The newest records of a ring, oldest first; `show` gets their numbers, counted from the run's start.
    template <typename Show> void ring(const char* name, u64 total, u64 capacity, const Show& show) {
        object(name, [&] {
            add("total", total);
            list("newest", [&] {
                for (u64 n = total - std::min({total, capacity, (u64)NEWEST}); n < total; n++)
                    object(nullptr, [&] { show(n); });
            });
        });
    }
    // The same where `copy` gives the newest records.
    template <typename Record, typename Show>
    void newest(const char* name, u32 (*copy)(Record* out, u32 max), const Show& show) {
        std::vector<Record> records(NEWEST);
        records.resize(copy(records.data(), NEWEST));
        list(name, [&] {
            for (const Record& record : records) object(nullptr, [&] { show(record); });
        });
    }
    // JSON that is there already, or that `write(buffer, size)` makes; it answers with the length.
    void json(const char* name, const std::string& value) {
        begin(name);
        text += value.empty() ? "null" : value;
    }
    template <typename Write> void json(const char* name, const Write& write, int size = 1 << 20) {
        json(name, made_by(write, size));
    }
    // The same of an object's members without its braces.
    template <typename Write> void members(const char* name, const Write& write) {
        json(name, '{' + made_by(write, 1 << 20) + '}');
    }

  private:
    template <typename Write> static std::string made_by(const Write& write, int size) {
        std::string made((size_t)size, 0);
        made.resize((size_t)std::clamp((int)write(made.data(), size), 0, size - 1));
        return made;
    }
    void begin(const char* name);
    void put_text(const char* value);
    void put_number(double value);

    template <typename Inside> void group(const char* name, char first, char last, const Inside& inside) {
        begin(name);
        text += first;
        inside();
        text += last;
    }
    template <typename Value> void put(const Value& value) {
        if constexpr (std::is_same_v<Value, Hex>)
            fmt::format_to(std::back_inserter(text), "\"0x{:08X}\"", value.value);
        else if constexpr (std::is_same_v<Value, bool>)
            text += value ? "true" : "false";
        else if constexpr (std::is_same_v<Value, std::string>)
            put_text(value.c_str());
        else if constexpr (std::is_convertible_v<Value, const char*>)
            put_text(value);
        else if constexpr (requires { std::size(value); })
            list_values(value);
        else if constexpr (std::is_floating_point_v<Value>)
            put_number(value);
        else
            text += std::to_string(value);
    }
    template <typename Array> void list_values(const Array& values) {
        text += '[';
        for (const auto& value : values) add(nullptr, value);
        text += ']';
    }
};

typedef void DiagnosticsPart(Diagnostics& out);
DiagnosticsPart board_diagnostics, sound_diagnostics, movie_diagnostics, ports_diagnostics,
    geometry_diagnostics, drive_diagnostics, gpu_diagnostics, opengl_diagnostics, bus_diagnostics,
    widescreen_diagnostics, processor_diagnostics, bios_diagnostics, reports_diagnostics, states_diagnostics,
    mods_diagnostics, overlays_diagnostics, frontend_diagnostics;
