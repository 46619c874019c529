// Up to four keys an action. An action that the file doesn't name keeps its usual key; one that it names
// without a usable key has none.
#include "frontend/input/hotkeys.h"

#include "base/ini_text.h"
#include "frontend/input/short_presses.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_keyboard.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

// Turns key events and the table of held keys into host actions. host_keymap fills `bindings`,
// first with the usual keys and then with what the file says, and the matching functions only read
// them. A binding answers to its keycode or to its place on the keyboard, and its modifier groups
// have to agree exactly. Apart from that, an event watch notes which keys went down as part of a
// chord, and keys_without_chords takes those out of the keyboard's state; without watch_hotkeys
// nothing is taken out.
constexpr size_t BINDINGS_MAX = 4;
constexpr u16 MODIFIER_GROUPS[] = {SDL_KMOD_SHIFT, SDL_KMOD_CTRL, SDL_KMOD_ALT};

struct HostKeyBinding {
    u32 keycode;
    i32 scancode;
    u16 modifiers; // whole groups
};

// Indexed by HostAction, so the rows must stay in the order of the enum. The names are the keys
// that host_keymap looks for in the file.
static const struct {
    const char* name;
    std::vector<HostKeyBinding> usual;
} actions[HOST_ACTIONS] = {
    {"fullscreen",
     {{SDLK_RETURN, SDL_SCANCODE_RETURN, SDL_KMOD_ALT}, {SDLK_F, SDL_SCANCODE_F, SDL_KMOD_CTRL}}},
    {"turbo", {{SDLK_TAB, SDL_SCANCODE_TAB, 0}}},
    {"volumeup", {{SDLK_KP_PLUS, SDL_SCANCODE_KP_PLUS, 0}}},
    {"volumedown", {{SDLK_KP_MINUS, SDL_SCANCODE_KP_MINUS, 0}}},
    {"displayperf", {{SDLK_F, SDL_SCANCODE_F, 0}}},
    {"rewind", {{SDLK_F8, SDL_SCANCODE_F8, 0}}},
    {"savestatemenu", {{SDLK_F7, SDL_SCANCODE_F7, 0}}},
    {"scanlines", {{SDLK_F6, SDL_SCANCODE_F6, 0}}},
    {"turbotoggle", {{SDLK_F9, SDL_SCANCODE_F9, 0}}},
};
// Empty until host_keymap has run, so before that no key matches an action.
static std::vector<HostKeyBinding> bindings[HOST_ACTIONS];

// "Shift+Ctrl+" in any order and any case; leaves the key's name.
static u16 take_modifiers(std::string& text) {
    u16 modifiers = 0;
    // Goes round until a pass finds no prefix, which is what allows any order: "Ctrl+Shift+F"
    // loses "Ctrl+" in the first pass, "Shift+" in the second, and the third ends with "F".
    for (bool found = true; found;) {
        found = false;
        for (const auto& [prefix, group] :
             {std::pair("shift+", SDL_KMOD_SHIFT), {"ctrl+", SDL_KMOD_CTRL}, {"alt+", SDL_KMOD_ALT}}) {
            if (!ascii_lower(text).starts_with(prefix)) continue;
            text = text.substr(strlen(prefix));
            modifiers |= (u16)group;
            found = true;
        }
    }
    return modifiers;
}

static void read_binding(std::vector<HostKeyBinding>& keys, std::string text) {
    const std::string word = ascii_lower(text);
    // Adds nothing. As the caller has cleared the list, a line with just this word leaves the
    // action without a key.
    if (word.empty() || word == "none" || word == "(unbound)") return;
    const u16 modifiers = take_modifiers(text);
    text = string_trimmed(text);
    const u32 keycode = SDL_GetKeyFromName(text.c_str());
    // An unknown name is reported and skipped, and the other keys of the line still count. A key
    // beyond the fourth is dropped without a message.
    if (!keycode)
        fprintf(stderr, "host_keymap: unknown key '%s'\n", text.c_str());
    else if (keys.size() < BINDINGS_MAX)
        keys.push_back({keycode, SDL_GetScancodeFromName(text.c_str()), modifiers});
}

void host_keymap(const std::filesystem::path& path) {
    // The usual keys go in first, so each call starts afresh and a missing file or an unnamed
    // action needs no further care.
    for (int action = 0; action < HOST_ACTIONS; action++) bindings[action] = actions[action].usual;
    if (path.empty()) return;
    read_ini(path, [](const std::string& section, const std::string& key, const std::string& value) {
        for (int action = 0; action < HOST_ACTIONS; action++) {
            if (ascii_lower(section) != "keymap" || key != actions[action].name) continue;
            // Naming an action is enough to lose its usual keys, even with an empty value. If the
            // file names it twice, the last line wins.
            bindings[action].clear();
            for (std::string rest = value; !rest.empty();) {
                const size_t comma = comma_between_keys(rest);
                read_binding(bindings[action], string_trimmed(rest.substr(0, comma)));
                // Without another comma the piece just read was the whole rest, and the empty
                // string ends the loop.
                rest = comma == std::string::npos ? "" : string_trimmed(rest.substr(comma + 1));
            }
        }
    });
}

// Compares whole groups and not bits, because an event carries the left or the right bit where a
// binding has both: left Ctrl, 0x40, agrees with SDL_KMOD_CTRL, 0xC0. Caps Lock and Num Lock are
// in no group and don't matter.
static bool modifiers_match(u16 held, u16 bound) {
    for (u16 group : MODIFIER_GROUPS)
        if (!(held & group) != !(bound & group)) return false;
    return true;
}

// Where this keyboard has the key, or the one that it shares, as "+" does; a binding's own scancode is where
// a US keyboard has it.
static i32 labelled_scancode(const HostKeyBinding& key) {
    // Asked anew each time, so a change of keyboard layout is followed. The answer is 0 when no
    // key of the layout gives this keycode.
    return (i32)SDL_GetScancodeFromKey(key.keycode, nullptr);
}

static bool matches(const HostKeyBinding& key, u32 keycode, i32 scancode, u16 modifiers) {
    // A scancode of 0 means unknown, and two unknown places must not count as the same key. On a
    // German keyboard a binding of Z answers both to the key labelled Z and to the one where a US
    // keyboard has it.
    const bool there = scancode > 0 && (scancode == key.scancode || scancode == labelled_scancode(key));
    return (keycode == key.keycode || there) && modifiers_match(modifiers, key.modifiers);
}

bool host_keymap_matches(HostAction action, u32 keycode, i32 scancode, u16 modifiers) {
    for (const HostKeyBinding& key : bindings[action])
        if (matches(key, keycode, scancode, modifiers)) return true;
    return false;
}

// For polling instead of events. A key without a known place looks up entry 0, which is still
// inside the table.
bool host_keymap_held(HostAction action, const bool* keys, u16 modifiers) {
    for (const HostKeyBinding& key : bindings[action])
        if (keys && (keys[key.scancode] || keys[labelled_scancode(key)]) &&
            modifiers_match(modifiers, key.modifiers))
            return true;
    return false;
}

bool host_keymap_is_chord(u32 keycode, i32 scancode, u16 modifiers) {
    // Bindings without modifiers are passed over: F7 alone is a host key but no chord, and stays
    // in the table of held keys.
    for (const auto& action : bindings)
        for (const HostKeyBinding& key : action)
            if (key.modifiers && matches(key, keycode, scancode, modifiers)) return true;
    return false;
}

// Last pressed together with Alt, Ctrl or Shift for an action.
static bool taken[SDL_SCANCODE_COUNT];

// SDL calls this for each event before the key counts as held: Alt may be up again a moment later.
static bool watch_chords(void*, SDL_Event* event) {
    if (event->type != SDL_EVENT_KEY_DOWN) return true;
    const SDL_KeyboardEvent& pressed = event->key;
    // A repeat must not decide again: with Return held and Alt already let go, it would look like
    // a plain Return and undo the mark. The other test keeps the index inside `taken`.
    if (pressed.scancode >= SDL_SCANCODE_COUNT || pressed.repeat) return true;
    // Assigned on each press and not cleared on release, so the next press of the key without its
    // modifier frees it again.
    taken[pressed.scancode] = host_keymap_is_chord(pressed.key, (i32)pressed.scancode, pressed.mod);
    return true;
}

void watch_hotkeys() { SDL_AddEventWatch(watch_chords, nullptr); }

// The table is static: the result holds until the next call, which overwrites it.
const bool* keys_without_chords() {
    static bool left[SDL_SCANCODE_COUNT];
    std::copy_n(SDL_GetKeyboardState(nullptr), SDL_SCANCODE_COUNT, left);
    // Must come before the chords are taken out, or a chord pressed only briefly would get through
    // as a plain key.
    add_short_key_presses(left);
    for (size_t key = 0; key < SDL_SCANCODE_COUNT; key++) left[key] &= !taken[key];
    return left;
}

// The on-screen letters have no room for fine punctuation.
static std::string label_of_key(std::string name) {
    static constexpr struct {
        const char *characters, *label;
    } signs[] = {{"\"'", "APOS"}, {"+", "PLUS"},   {",<", "COMMA"}, {"-_", "MINUS"},
                 {".>", "DOT"},   {"/?", "SLASH"}, {":;", "SEMI"},  {"=", "EQUAL"},
                 {"[{", "LBRK"},  {"\\|", "BSLH"}, {"]}", "RBRK"},  {"`~", "GRAVE"}};
    for (const auto& sign : signs)
        if (name.size() == 1 && strchr(sign.characters, name[0])) return sign.label;
    for (char& letter : name) {
        letter = ascii_upper(letter);
        if (letter < ' ' || letter > 'Z') letter = '?';
    }
    return name.empty() ? "?" : name;
}

const char* host_keymap_binding_label(HostAction action, char* buffer, size_t size) {
    if (!buffer || !size) return "";
    std::string label;
    // Only the first key is shown. With the usual keys, full screen gives "Alt+RETURN".
    if (!bindings[action].empty()) {
        const HostKeyBinding& key = bindings[action][0];
        for (const auto& [group, prefix] :
             {std::pair(SDL_KMOD_CTRL, "Ctrl+"), {SDL_KMOD_ALT, "Alt+"}, {SDL_KMOD_SHIFT, "Shift+"}})
            if (key.modifiers & group) label += prefix;
        label += label_of_key(SDL_GetKeyName(key.keycode));
    }
    // Cuts a label that is too long for the buffer and still ends it with a zero.
    snprintf(buffer, size, "%s", label.c_str());
    return buffer;
}
