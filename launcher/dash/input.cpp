#include "dash/input.h"

#include "dash/frame.h"
#include "dash/overlays.h"
#include "dash/sounds.h"

#include <SDL.h>
#include <algorithm>
#include <array>
#include <cstdlib>
#include <deque>
#include <utility>
#include <vector>

namespace cvf::hub::dash {

struct ActionInputs {
    std::array<SDL_Keycode, 4> keys;
    int button;
    int axis, direction; // of the left stick; 0: none
};

static const ActionInputs inputs[nav_action_count] = {
    {{SDLK_UP}, SDL_CONTROLLER_BUTTON_DPAD_UP, SDL_CONTROLLER_AXIS_LEFTY, -1},
    {{SDLK_DOWN}, SDL_CONTROLLER_BUTTON_DPAD_DOWN, SDL_CONTROLLER_AXIS_LEFTY, 1},
    {{SDLK_LEFT}, SDL_CONTROLLER_BUTTON_DPAD_LEFT, SDL_CONTROLLER_AXIS_LEFTX, -1},
    {{SDLK_RIGHT}, SDL_CONTROLLER_BUTTON_DPAD_RIGHT, SDL_CONTROLLER_AXIS_LEFTX, 1},
    {{SDLK_RETURN, SDLK_KP_ENTER, SDLK_SPACE}, SDL_CONTROLLER_BUTTON_A, 0, 0},
    {{SDLK_ESCAPE, SDLK_BACKSPACE}, SDL_CONTROLLER_BUTTON_B, 0, 0},
    {{SDLK_DELETE}, SDL_CONTROLLER_BUTTON_X, 0, 0},
    {{SDLK_TAB}, SDL_CONTROLLER_BUTTON_Y, 0, 0},
    {{SDLK_q, SDLK_PAGEUP}, SDL_CONTROLLER_BUTTON_LEFTSHOULDER, 0, 0},
    {{SDLK_e, SDLK_PAGEDOWN}, SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, 0, 0},
    {{}, SDL_CONTROLLER_BUTTON_START, 0, 0},
};
static const int direction_count = 4; // the actions that repeat while held

static const int stick_threshold = 10500; // of 32767
static const Uint64 repeat_delay_ms = 275, repeat_interval_ms = 50;
// The window system repeats a key that was held before the window came back, as if it were pressed anew.
static const Uint64 settling_ms = 250;
static const int settling_frames = 3; // at least: a busy machine may draw none in that time

static ActionRecord records[nav_action_count];
static Uint64 next_repeat[nav_action_count]; // 0: its press hasn't been taken, or it is let go
static std::deque<int> presses;           // each frame takes one, so that none is lost and their order stays
static bool stick_over[nav_action_count]; // the stick is beyond its threshold there
static bool injected[nav_action_count];
static std::vector<SDL_GameController*> pads;
static std::function<void()> on_lent_b; // while the pads are lent
static Uint64 settled_at;
static int frames_to_settle;
static const int no_view = -1;
static int clicked_view; // at the first press of a double click
static bool gamepad_mode, mode_applied;
static bool other_input_used; // a keyboard or a mouse; until then a gamepad that comes may be all there is

// Of the mouse since it last lay still: a shaken table moves it a pixel or two.
static struct {
    int x = 0, y = 0; // pixels
    Uint32 last = 0;  // milliseconds
} way;
static const Uint32 still_ms = 300;
static const int least_way = 2;

static bool PadHolds(SDL_GameController* pad, const ActionInputs& input) {
    if (SDL_GameControllerGetButton(pad, (SDL_GameControllerButton)input.button)) return true;
    return input.direction &&
           SDL_GameControllerGetAxis(pad, (SDL_GameControllerAxis)input.axis) * input.direction >
               stick_threshold;
}

static bool IsHeld(const ActionInputs& input) {
    const Uint8* keyboard = SDL_GetKeyboardState(nullptr);
    for (SDL_Keycode key : input.keys)
        if (key && keyboard[SDL_GetScancodeFromKey(key)]) return true;
    return !on_lent_b && std::any_of(pads.begin(), pads.end(),
                                     [&](SDL_GameController* pad) { return PadHolds(pad, input); });
}

static void NoteKey(SDL_Keycode key) {
    for (int i = 0; i < nav_action_count; i++)
        if (std::find(inputs[i].keys.begin(), inputs[i].keys.end(), key) != inputs[i].keys.end())
            presses.push_back(i);
}

static void NoteButton(int button) {
    if (on_lent_b) {
        if (button == SDL_CONTROLLER_BUTTON_B) on_lent_b();
        return;
    }
    for (int i = 0; i < nav_action_count; i++)
        if (inputs[i].button == button) presses.push_back(i);
}

static void NoteStick(const SDL_ControllerAxisEvent& event) {
    for (int i = 0; i < direction_count; i++) {
        if (inputs[i].axis != event.axis) continue;
        const bool over = event.value * inputs[i].direction > stick_threshold;
        if (over && !stick_over[i] && !on_lent_b) presses.push_back(i);
        stick_over[i] = over;
    }
}

static void OpenPad(int index) {
    if (SDL_GameControllerFromInstanceID(SDL_JoystickGetDeviceInstanceID(index))) return; // open already
    if (SDL_GameController* pad = SDL_GameControllerOpen(index)) pads.push_back(pad);
}

static void ClosePad(SDL_JoystickID id) {
    SDL_GameController* pad = SDL_GameControllerFromInstanceID(id);
    if (std::erase(pads, pad)) SDL_GameControllerClose(pad);
}

void StartInput() {
    SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER);
    for (int i = 0; i < SDL_NumJoysticks(); i++)
        if (SDL_IsGameController(i)) OpenPad(i);
    gamepad_mode |= !pads.empty() && !other_input_used;
}

void StopInput() {
    for (SDL_GameController* pad : pads) SDL_GameControllerClose(pad);
    pads.clear();
}

void LendGamepads(std::function<void()> on_b) {
    on_lent_b = std::move(on_b);
    if (!on_lent_b) {
        SDL_ResetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS);
        return;
    }
    presses.clear();
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
}

static void LeaveGamepadMode() {
    gamepad_mode = false;
    other_input_used = true;
}

static void NoteMotion(const SDL_MouseMotionEvent& event) {
    if (event.timestamp - way.last > still_ms) way = {};
    way = {way.x + event.xrel, way.y + event.yrel, event.timestamp};
    if (way.x * way.x + way.y * way.y > least_way * least_way) LeaveGamepadMode();
}

bool HandleInputEvent(const SDL_Event& event) {
    switch (event.type) {
    case SDL_CONTROLLERDEVICEADDED:
        OpenPad(event.cdevice.which);
        gamepad_mode |= !other_input_used;
        return true;
    case SDL_CONTROLLERDEVICEREMOVED: ClosePad(event.cdevice.which); return true;
    case SDL_CONTROLLERBUTTONDOWN:
        NoteButton(event.cbutton.button);
        gamepad_mode = true;
        return true;
    case SDL_CONTROLLERAXISMOTION:
        NoteStick(event.caxis);
        if (std::abs(event.caxis.value) < stick_threshold) return false;
        gamepad_mode = true;
        return true;
    case SDL_KEYDOWN:
        if (!event.key.repeat) NoteKey(event.key.keysym.sym);
        LeaveGamepadMode();
        return true;
    case SDL_MOUSEMOTION: NoteMotion(event.motion); return true;
    case SDL_MOUSEBUTTONDOWN: LeaveGamepadMode(); return true;
    case SDL_CONTROLLERBUTTONUP:
    case SDL_KEYUP:
    case SDL_MOUSEBUTTONUP:
    case SDL_MOUSEWHEEL: return true;
    }
    return false;
}

void AttentionCameBack() {
    settled_at = SDL_GetTicks64() + settling_ms;
    frames_to_settle = settling_frames;
}

static int NextPress() {
    while (!presses.empty()) {
        const int action = presses.front();
        presses.pop_front();
        if (records[action].seen_released) return action;
    }
    return -1;
}

static void UpdateRecord(int i, bool pressed, Uint64 now) {
    ActionRecord& record = records[i];
    record.held = IsHeld(inputs[i]);
    const bool repeats = i < direction_count && record.held && next_repeat[i] && now >= next_repeat[i];
    if (pressed || repeats) next_repeat[i] = now + (pressed ? repeat_delay_ms : repeat_interval_ms);
    if (!record.held) next_repeat[i] = 0;
    record.pressed = pressed || repeats || injected[i];
    record.seen_released |= !record.held;
    injected[i] = false;
}

// One sound a frame, also for presses that go to a modal.
static void PlayPressSound() {
    const auto any = [](std::initializer_list<NavAction> actions) {
        return std::any_of(actions.begin(), actions.end(),
                           [](NavAction each) { return Record(each).pressed; });
    };
    if (any({NavAction::a}))
        PlayUiSound(UiSound::Accept);
    else if (any({NavAction::b}))
        PlayUiSound(UiSound::Back);
    else if (any({NavAction::up, NavAction::down, NavAction::left, NavAction::right, NavAction::lb,
                  NavAction::rb}))
        PlayUiSound(UiSound::Move);
}

// Who clicks twice means what was there at first, not what that has opened. A game's start leaves the second
// click until the launcher is back.
static void FollowClicks(bool settling) {
    if (!ImGui::IsMouseClicked(ImGuiMouseButton_Left, false)) return;
    if (settling)
        clicked_view = no_view;
    else if (clicked_view == no_view || ImGui::GetIO().MouseClickedCount[ImGuiMouseButton_Left] < 2)
        clicked_view = Views();
}

void UpdateInput() {
    const Uint64 now = SDL_GetTicks64();
    const bool settling = now < settled_at || frames_to_settle > 0;
    FollowClicks(settling);
    if (settling)
        for (ActionRecord& record : records) record.seen_released = false;
    frames_to_settle = std::max(frames_to_settle - 1, 0);
    const int pressed = NextPress();
    for (int i = 0; i < nav_action_count; i++) UpdateRecord(i, i == pressed, now);
    PlayPressSound();
    if (gamepad_mode == mode_applied) return;
    mode_applied = gamepad_mode;
    SDL_ShowCursor(gamepad_mode ? SDL_DISABLE : SDL_ENABLE);
    ImGuiIO& io = ImGui::GetIO();
    if (gamepad_mode)
        io.ConfigFlags |= ImGuiConfigFlags_NoMouseCursorChange;
    else
        io.ConfigFlags &= ~ImGuiConfigFlags_NoMouseCursorChange;
}

const ActionRecord& Record(NavAction action) { return records[(int)action]; }
bool Pressed(NavAction action) { return Record(action).pressed && !ModalOpen(); }
void ConsumePress(NavAction action) { records[(int)action].pressed = false; }
void InjectPress(NavAction action) { injected[(int)action] = true; }
bool GamepadMode() { return gamepad_mode; }

bool MouseMoved() {
    const ImVec2 delta = ImGui::GetIO().MouseDelta;
    return !ModalOpen() && (delta.x != 0 || delta.y != 0);
}

bool MouseClicked() { return ImGui::IsMouseClicked(ImGuiMouseButton_Left, false) && clicked_view == Views(); }

bool Hovered(ImVec2 min, ImVec2 max) { return !ModalOpen() && ImGui::IsMouseHoveringRect(min, max); }

bool Clicked(ImVec2 min, ImVec2 max) {
    const bool clicked = Hovered(min, max) && MouseClicked();
    if (clicked) PlayUiSound(UiSound::Accept);
    return clicked;
}

} // namespace cvf::hub::dash
