// Gamepad, keyboard and mouse of a port. Its keys are texts: a name, or several with commas between them.
#include "other_launchers/ported_settings/port_settings.h"

#include "dash/overlays.h"

#include <fmt/format.h>

namespace cvf::hub {

using enum RowKind;
using dash::Rows;

static bool HasController(const GameInfo&, SettingsStore&) { return Hub().has_controller; }
// This and the next condition are opposites, so of the two "Mouse sensitivity" rows, which store
// under different keys, just one applies to a game.
static bool HasNativeMouse(const GameInfo& game, SettingsStore&) { return game.has_native_mouse; }
static bool HasNoNativeMouse(const GameInfo& game, SettingsStore&) { return !game.has_native_mouse; }

// One list of buttons gives both the rows and the choices within each. "lb=Left bumper" becomes
// the row "Left bumper acts as" with the key "{}remap_lb" and the fallback "lb", so a button acts
// as itself until changed. "none" is added to the choices only, or it would get a row of its own.
static std::vector<SettingRow> RemapRows() {
    static const char* const buttons =
        "a=A,b=B,x=X,y=Y,lb=Left bumper,rb=Right bumper,lt=Left trigger,rt=Right trigger,start=Start,back=Back,ls=Left stick click,rs=Right stick click";
    const std::string choices = std::string(buttons) + ",none=Nothing";
    std::vector<SettingRow> rows;
    for (const dash::ChoiceItem& button : ChoiceItems(buttons))
        rows.push_back({"Controller", Choice, button.label + " acts as",
                        "What the game sees when you press this button.", "{}remap_" + button.value,
                        button.value, choices, 0, 0, 0, HasController});
    return rows;
}

static void DrawKey(Rows& rows, const SettingRow& row, const GameInfo&, SettingsStore& store) {
    std::string names = store.Get(row.key, row.fallback);
    // Only the shown text changes, not the stored one: "Q,I" is drawn as "Q  or  I". The inserted
    // text has no comma, so searching on from the same place can't find it again.
    for (size_t at = 0; (at = names.find(',', at)) != names.npos;) names.replace(at, 1, "  or  ");
    if (!rows.KeyRow(row.label, names)) return;
    // The key is copied, as the callback may run after this row is gone. The store is held by
    // reference and has to outlive the capture.
    dash::CaptureKey(row.label, [&store, key = row.key](ImGuiKey pressed) {
        const std::string name = BindingKeyName(pressed);
        // A key without a name is turned down, and the stored binding stays as it was.
        if (name.empty()) return false;
        // Replaces the whole binding: after T is pressed for "Q,I", only "T" remains.
        store.Set(key, name);
        dash::SaveSettings(store);
        return true;
    });
}

// The third column is what a binding holds until the player changes it, and also what
// DrawResetKeys puts back. Single keys are spelled as BindingKeyName spells them. Combinations
// such as "Shift+Up" aren't among its names, so capturing a key never stores one; a reset brings
// them back.
static std::vector<SettingRow> KeyRows() {
    static const char* const bindings[][3] = {
        {"lstick_up", "Move forward", "W"},
        {"lstick_down", "Move back", "S"},
        {"lstick_left", "Move left", "A"},
        {"lstick_right", "Move right", "D"},
        {"rstick_up", "Look up", "Up"},
        {"rstick_down", "Look down", "Down"},
        {"rstick_left", "Look left", "Left"},
        {"rstick_right", "Look right", "Right"},
        {"a", "A button", "Semicolon,Space"},
        {"b", "B button", "Quote,Backspace"},
        {"x", "X button", "L"},
        {"y", "Y button", "P"},
        {"left_trigger", "Left trigger", "Q,I"},
        {"right_trigger", "Right trigger", "E,O"},
        {"left_shoulder", "Left bumper", "1"},
        {"right_shoulder", "Right bumper", "3"},
        {"lstick_press", "Left stick click", "F"},
        {"rstick_press", "Right stick click", "K"},
        {"dpad_up", "D pad up", "Shift+Up"},
        {"dpad_down", "D pad down", "Shift+Down"},
        {"dpad_left", "D pad left", "Shift+Left"},
        {"dpad_right", "D pad right", "Shift+Right"},
        {"start", "Start", "X,Return"},
        {"back", "Back", "Z,Tab"},
    };
    std::vector<SettingRow> rows;
    // The first column becomes the stored key, such as "keybind_dpad_up". Renaming one would leave
    // the player's saved binding behind under the old key.
    for (const auto& [key, label, usual] : bindings)
        rows.push_back({.section = "Keyboard and mouse",
                        .kind = Drawn,
                        .label = label,
                        .key = std::string("keybind_") + key,
                        .fallback = usual,
                        .draw = DrawKey});
    return rows;
}

// Nothing is written until the player confirms. Then KeyRows is built afresh for its keys and
// fallbacks, so a binding added to its table is reset too, and the store is saved once after all
// of them. Button remapping and the mouse settings keep their values.
static void DrawResetKeys(Rows& rows, const SettingRow& row, const GameInfo&, SettingsStore& store) {
    if (!rows.Link(row.label, row.help, "")) return;
    dash::Confirm("Reset keys?", "Every key goes back to how it started.", "Reset", [&store] {
        for (const SettingRow& key : KeyRows()) store.Set(key.key, key.fallback);
        dash::SaveSettings(store);
    });
}

// The order of the rows matters: each heading has to come right before the rows it announces, so
// "BUTTON REMAPPING" ends the first list and "KEYS" ends the one before KeyRows.
std::vector<SettingRow> PortControls() {
    std::vector<SettingRow> rows = {
        {"Controller", Toggle, "Invert horizontal", "Turns the camera the other way left and right.",
         "{}invert_x", "off", "", 0, 0, 0, HasController},
        {"Controller", Toggle, "Invert vertical", "Turns the camera the other way up and down.", "{}invert_y",
         "off", "", 0, 0, 0, HasController},
        {"Controller", Percent, "Camera sensitivity", "How fast the right stick turns the camera.",
         "{}stick_sensitivity", "100", "", 25, 200, 5, HasController},
        {"Controller", Percent, "Stick deadzone", "How far a stick moves before the game notices.",
         "{}deadzone", "0", "", 0, 40, 1, HasController},
        {"Controller", Percent, "Vibration", "How strongly the controller rumbles.", "{}vibration", "100", "",
         0, 100, 5, HasController},
        {"Controller", Heading, "BUTTON REMAPPING", "", "", "", "", 0, 0, 0, HasController},
    };
    // Takes the rows of a function as well as a list in braces, and copies them to the end.
    const auto add = [&](const std::vector<SettingRow>& more) {
        rows.insert(rows.end(), more.begin(), more.end());
    };
    add(RemapRows());
    add({
        {"Keyboard and mouse", Toggle, "Keyboard and mouse",
         "Play with the keyboard and mouse instead of a controller.", "mnk_mode", "off"},
        {"Keyboard and mouse", Toggle, "Mouse look", "The mouse turns the camera. Off: the look keys do.",
         "mnk_mouse", "off"},
        {"Keyboard and mouse", Tenths, "Mouse sensitivity",
         "How fast the mouse turns the camera. The same mouse movement always turns it the same amount, at any speed.",
         "{}mouse_sensitivity", "1.0", "", 1, 50, 1, HasNativeMouse},
        {"Keyboard and mouse", Toggle, "Invert mouse up and down", "Moving the mouse up looks down.",
         "{}mouse_invert_y", "off", "", 0, 0, 0, HasNativeMouse},
        {"Keyboard and mouse", Tenths, "Mouse sensitivity", "How fast the mouse turns the camera.",
         "mnk_sensitivity", "1.0", "", 1, 50, 1, HasNoNativeMouse},
        {"Keyboard and mouse", Heading, "KEYS"},
    });
    add(KeyRows());
    // Has no key of its own, since its draw function writes the keys of all the binding rows.
    rows.push_back({.section = "Keyboard and mouse",
                    .kind = Drawn,
                    .label = "Reset keys",
                    .help = "Puts every key back to how it started.",
                    .draw = DrawResetKeys});
    return rows;
}

// Turns a pressed key into the text that is stored for it. An empty answer means that the key
// can't be bound, as with Escape, and DrawKey relies on that to refuse it.
std::string BindingKeyName(ImGuiKey key) {
    // Only keys that the ranges below don't cover need a line here. Names must not contain a
    // comma, which separates several keys in one binding; the comma key itself is therefore
    // spelled out.
    static const std::vector<std::pair<ImGuiKey, const char*>> names = {
        {ImGuiKey_Tab, "Tab"},
        {ImGuiKey_LeftArrow, "Left"},
        {ImGuiKey_RightArrow, "Right"},
        {ImGuiKey_UpArrow, "Up"},
        {ImGuiKey_DownArrow, "Down"},
        {ImGuiKey_PageUp, "PageUp"},
        {ImGuiKey_PageDown, "PageDown"},
        {ImGuiKey_Home, "Home"},
        {ImGuiKey_End, "End"},
        {ImGuiKey_Insert, "Insert"},
        {ImGuiKey_Delete, "Delete"},
        {ImGuiKey_Backspace, "Backspace"},
        {ImGuiKey_Space, "Space"},
        {ImGuiKey_Enter, "Return"},
        {ImGuiKey_Apostrophe, "Quote"},
        {ImGuiKey_Comma, "Comma"},
        {ImGuiKey_Minus, "Minus"},
        {ImGuiKey_Period, "Period"},
        {ImGuiKey_Slash, "Slash"},
        {ImGuiKey_Semicolon, "Semicolon"},
        {ImGuiKey_Equal, "Plus"},
        {ImGuiKey_LeftBracket, "LBracket"},
        {ImGuiKey_Backslash, "Backslash"},
        {ImGuiKey_RightBracket, "RBracket"},
        {ImGuiKey_GraveAccent, "Backtick"},
        {ImGuiKey_CapsLock, "CapsLock"},
        {ImGuiKey_KeypadDivide, "NumpadSlash"},
        {ImGuiKey_KeypadMultiply, "NumpadStar"},
        {ImGuiKey_KeypadSubtract, "NumpadMinus"},
        {ImGuiKey_KeypadAdd, "NumpadPlus"},
        {ImGuiKey_KeypadEnter, "NumpadEnter"},
        {ImGuiKey_MouseLeft, "LMB"},
        {ImGuiKey_MouseRight, "RMB"},
        {ImGuiKey_MouseMiddle, "MMB"},
    };
    // These ranges rely on ImGui numbering such keys one after another: ImGuiKey_7 lies 7 after
    // ImGuiKey_0 and gives "7".
    if (key >= ImGuiKey_0 && key <= ImGuiKey_9) return std::string(1, (char)('0' + (key - ImGuiKey_0)));
    if (key >= ImGuiKey_A && key <= ImGuiKey_Z) return std::string(1, (char)('A' + (key - ImGuiKey_A)));
    // F1 has distance 0 from itself, hence the 1 added: F12 is 11 + 1.
    if (key >= ImGuiKey_F1 && key <= ImGuiKey_F12) return fmt::format("F{}", key - ImGuiKey_F1 + 1);
    // The prefix keeps keypad digits apart from those of the top row: "Numpad7" against "7".
    if (key >= ImGuiKey_Keypad0 && key <= ImGuiKey_Keypad9)
        return fmt::format("Numpad{}", key - ImGuiKey_Keypad0);
    for (const auto& [known, name] : names)
        if (known == key) return name;
    return "";
}

} // namespace cvf::hub
