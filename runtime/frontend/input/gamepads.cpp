// Opens every gamepad once, when it appears; ports hold them by SDL's number.
#include "frontend/input/gamepads.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "base/osd.h"
#include "config/runtime_config.h"
#include "frontend/input/pad_slots.h"
#include "ports/pads.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_stdinc.h>

#include <algorithm>

static std::vector<HostGamepad> gamepads;
static struct PortGamepad {
    u32 id = 0;              // 0 = none
    u8 small = 0, large = 0; // the motors' last values
    bool driven = false, error_reported = false;
} ports[2];
constexpr u64 EMPTY_FRAMES = 30;
static u64 empty_until[2]; // frame_number

std::span<const HostGamepad> host_gamepads() { return gamepads; }

static const HostGamepad* find_gamepad(u32 id) {
    for (const HostGamepad& gamepad : gamepads)
        if (id && gamepad.id == id) return &gamepad;
    return nullptr;
}

const HostGamepad* gamepad_of_port(u32 port) { return find_gamepad(ports[port].id); }

bool port_is_empty(u32 port) { return frame_number < empty_until[port]; }

const HostGamepad* first_player_gamepad() {
    const HostGamepad* first = gamepad_of_port(0);
    return first ? first : gamepad_of_port(1);
}

static bool is_free(const HostGamepad& gamepad) {
    return gamepad.id != ports[0].id && gamepad.id != ports[1].id;
}

const HostGamepad* free_gamepad(u32 number) {
    for (const HostGamepad& gamepad : gamepads)
        if (is_free(gamepad) && number-- == 0) return &gamepad;
    return nullptr;
}

static std::string guid_text(SDL_JoystickID id) {
    char text[40];
    SDL_GUIDToString(SDL_GetJoystickGUIDForID(id), text, sizeof text);
    return text;
}

static void list_gamepads() {
    int count = 0;
    SDL_JoystickID* ids = SDL_GetGamepads(&count);
    std::vector<HostGamepad> found;
    for (int i = 0; i < count; i++) {
        if (const HostGamepad* known = find_gamepad(ids[i])) {
            found.push_back(*known);
        } else if (SDL_Gamepad* handle = SDL_OpenGamepad(ids[i])) {
            const std::string guid = guid_text(ids[i]);
            found.push_back({handle, ids[i], guid, &pad_map_for(guid)});
        }
    }
    SDL_free(ids);
    std::swap(gamepads, found);
    for (const HostGamepad& old : found)
        if (!find_gamepad(old.id)) SDL_CloseGamepad(old.handle);
}

// The player's own model if it is there, else, unless that was asked for, any free one.
static const HostGamepad* choose_gamepad(const std::string& wanted, bool own) {
    for (const HostGamepad& gamepad : gamepads)
        if (is_free(gamepad) && (!own || gamepad.guid == wanted)) return &gamepad;
    return nullptr;
}

static void give_to_port(u32 port, const HostGamepad& gamepad, std::string& message) {
    const char* name = SDL_GetGamepadName(gamepad.handle);
    name = name ? name : "(unnamed)";
    ports[port] = {.id = gamepad.id};
    pad_slots[port].wanted_guid = gamepad.guid;
    const bool analog = pad_effective_mode(port) == PAD_ANALOG;
    pad_set_connected(port, 1);
    pad_set_analog_mode(port, analog, 0x80, 0x80, 0x80, 0x80);
    pad_set_analog_capable(port, analog);
    printf("vantrel runtime: opened controller for slot: %s\n", name);
    message += (message.empty() ? "Player " : ", player ") + std::to_string(port + 1) + ": " + name;
}

void pad_open_gamepads() {
    std::string message;
    list_gamepads();
    for (u32 port = 0; port < 2; port++) {
        if (!ports[port].id || gamepad_of_port(port)) continue;
        ports[port] = {};
        empty_until[port] = frame_number + EMPTY_FRAMES;
        message = "Player " + std::to_string(port + 1) + ": gamepad unplugged";
    }
    // Both get their own back before either takes another's.
    for (bool own : {true, false})
        for (u32 port = 0; port < 2; port++) {
            if (pad_slots[port].kind != PAD_KIND_GAMEPAD || ports[port].id) continue;
            const HostGamepad* gamepad = choose_gamepad(pad_slots[port].wanted_guid, own);
            if (gamepad) give_to_port(port, *gamepad, message);
        }
    osd_show_toast(message.c_str(), 3000);
}

void host_pads_close() {
    for (u32 port = 0; port < 2; port++) {
        const HostGamepad* gamepad = gamepad_of_port(port);
        if (gamepad && (ports[port].small || ports[port].large)) SDL_RumbleGamepad(gamepad->handle, 0, 0, 0);
        ports[port] = {};
    }
    for (const HostGamepad& gamepad : gamepads) SDL_CloseGamepad(gamepad.handle);
    gamepads.clear();
}

static void trace_rumble(u32 port, u8 small, u8 large) {
    static const bool traced = env_flag("PSX_RUMBLE_TRACE", 0);
    const PortGamepad& last = ports[port];
    if (traced && (!last.driven || small != last.small || large != last.large))
        printf("vantrel rumble: slot=%u small=%u large=%u\n", port + 1, small, large);
}

static void rumble(u32 port, SDL_Gamepad* gamepad, u8 small, u8 large) {
    constexpr u32 KEEP_MS = 100; // it ends by itself if the game does
    const u16 low = (u16)(rumble_strength * large * 257 / 100),
              high = (u16)(small ? rumble_strength * 65535 / 100 : 0);
    if (SDL_RumbleGamepad(gamepad, low, high, small || large ? KEEP_MS : 0) || ports[port].error_reported)
        return;
    ports[port].error_reported = true;
    fprintf(stderr, "vantrel runtime: controller for slot %u rejected rumble: %s\n", port + 1,
            SDL_GetError());
}

void pad_drive_rumble() {
    for (u32 port = 0; port < 2; port++) {
        PortGamepad& last = ports[port];
        const HostGamepad* gamepad = gamepad_of_port(port);
        if (!gamepad) continue;
        u8 small, large;
        pad_get_rumble(port, &small, &large);
        trace_rumble(port, small, large);
        if (small || large || last.small || last.large) rumble(port, gamepad->handle, small, large);
        last.small = small, last.large = large, last.driven = true;
    }
}
