#include "other_launchers/game_screen/ui.h"

#include <utility>

namespace cvf {

int ImGuiKeyToVirtualKey(ImGuiKey key) {
    static const struct {
        ImGuiKey first, last;
        int code; // of the first
    } ranges[] = {{ImGuiKey_0, ImGuiKey_9, 48},
                  {ImGuiKey_A, ImGuiKey_Z, 65},
                  {ImGuiKey_F1, ImGuiKey_F24, 112},
                  {ImGuiKey_Keypad0, ImGuiKey_Keypad9, 96}};
    static const std::pair<ImGuiKey, int> others[] = {
        {ImGuiKey_Tab, 9},
        {ImGuiKey_LeftArrow, 37},
        {ImGuiKey_UpArrow, 38},
        {ImGuiKey_RightArrow, 39},
        {ImGuiKey_DownArrow, 40},
        {ImGuiKey_PageUp, 33},
        {ImGuiKey_PageDown, 34},
        {ImGuiKey_End, 35},
        {ImGuiKey_Home, 36},
        {ImGuiKey_Insert, 45},
        {ImGuiKey_Delete, 46},
        {ImGuiKey_Backspace, 8},
        {ImGuiKey_Space, 32},
        {ImGuiKey_Enter, 13},
        {ImGuiKey_KeypadEnter, 13},
        {ImGuiKey_Escape, 27},
        {ImGuiKey_LeftShift, 160},
        {ImGuiKey_RightShift, 161},
        {ImGuiKey_LeftCtrl, 162},
        {ImGuiKey_RightCtrl, 163},
        {ImGuiKey_LeftAlt, 164},
        {ImGuiKey_RightAlt, 165},
        {ImGuiKey_LeftSuper, 91},
        {ImGuiKey_RightSuper, 92},
        {ImGuiKey_Menu, 93},
        {ImGuiKey_KeypadMultiply, 106},
        {ImGuiKey_KeypadAdd, 107},
        {ImGuiKey_KeypadSubtract, 109},
        {ImGuiKey_KeypadDecimal, 110},
        {ImGuiKey_KeypadDivide, 111},
        {ImGuiKey_Semicolon, 186},
        {ImGuiKey_Equal, 187},
        {ImGuiKey_Comma, 188},
        {ImGuiKey_Minus, 189},
        {ImGuiKey_Period, 190},
        {ImGuiKey_Slash, 191},
        {ImGuiKey_GraveAccent, 192},
        {ImGuiKey_LeftBracket, 219},
        {ImGuiKey_Backslash, 220},
        {ImGuiKey_RightBracket, 221},
        {ImGuiKey_Apostrophe, 222},
        {ImGuiKey_CapsLock, 20},
    };
    for (const auto& [first, last, code] : ranges)
        if (key >= first && key <= last) return code + key - first;
    for (const auto& [known, code] : others)
        if (known == key) return code;
    return 0;
}

} // namespace cvf
