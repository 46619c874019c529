// A page with every kind of row, a question and a message. Prints a line for each press that reaches the
// page, for each row that acts, and what the settings are at the end.
#include "app/window.h"
#include "dash/bars.h"
#include "dash/fonts.h"
#include "dash/overlays.h"
#include "dash/rows.h"
#include "dash/sounds.h"
#include "start/loop.h"

#include <SDL.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include <poll.h>

using namespace cvf::hub;
using namespace cvf::hub::dash;

static const char* const action_names[] = {"up", "down", "left", "right", "a",    "b",
                                           "x",  "y",    "lb",   "rb",    "start"};

static void Say(const char* what, const std::string& more = "") {
    std::printf("%s%s%s\n", what, more.empty() ? "" : " ", more.c_str());
    std::fflush(stdout);
}

class Widgets : public Screen {
  public:
    bool Frame() override {
        BeginFrame(fonts);
        for (int i = 0; i < nav_action_count; i++)
            if (Pressed((NavAction)i)) Say("pressed", action_names[i]);
        if (Pressed(NavAction::y)) ShowMessage("The disc is installed.", false);
        if (Pressed(NavAction::start))
            ShowMessage("The disc image is missing its track \"music.bin\".", true);
        if (Pressed(NavAction::rb)) ShowAchievementToast({}, "First lap without a scratch", 20, true, 80);
        DrawBackdrop(backdrop, 1, 1, [this] { DrawSettingsBackdrop(Picture()); });
        TopBar({"Home", "Pindle Dashmire", "Settings"}, true);
        DrawText(Current().Emphasis(), white, "Every kind of row", Current().At(396, 90), 28);
        DrawRows();
        DrawHelp();
        if (GamepadMode())
            HintBar({{NavAction::a, "Change"},
                     {NavAction::x, "Default"},
                     {NavAction::b, "Back"},
                     {NavAction::lb, ""},
                     {NavAction::rb, "Section"}});
        else
            HintBar({{NavAction::a, "Change"}, {NavAction::x, "Default"}, {NavAction::b, "Back"}});
        EndFrame();
        if (first) Say("first picture");
        first = false;
        return true;
    }
    bool Poll() override { return true; }
    bool IsAway() const override { return false; }

    void PrintSettings() const {
        for (const auto& [key, value] : store.values) Say(key.c_str(), value);
    }

  private:
    const TextureRef& Picture() {
        if (!picture.texture) {
            uint32_t pixels[64 * 36];
            for (uint32_t i = 0; i < 64 * 36; i++)
                pixels[i] = 0xFF000000 | (i % 64 * 4) << 16 | (i / 64 * 6) << 8 | 60;
            picture = CreateTexture(64, 36, pixels);
        }
        return picture;
    }

    void Question() {
        Confirm("Delete these saves?",
                "The memory cards of this game are deleted. A backup of them stays on this PC.", "Delete",
                [] { Say("deleted"); });
    }

    void DrawRows() {
        const DashFrame& f = Current();
        Rows rows(list, true, &store, f.At(372, 146),
                  {f.origin.x + 940 * f.scale, f.corner.y - 70 * f.scale});
        rows.Note(
            "A note tells what the rows below it are for, in as many lines as it takes, wrapped at the list's width.",
            true);
        rows.Header("SETTINGS");
        rows.ToggleSetting("Widescreen", "16:9 with the wider view of the track.", "widescreen", true);
        rows.ChoiceSetting("Frame rate", "60 FPS is smoother and plays at the same speed.", "rate", "30",
                           {{"30", "Original (30 FPS)"}, {"60", "60 FPS"}});
        rows.SliderIntSetting("Volume", "How loud the game is.", "volume", 80, 0, 100, 5, "%d%%");
        rows.SliderFloatSetting("Scanlines", "How dark every second line is.", "scanlines", "%.2f", 0.5f, 0,
                                1, 0.05f);
        rows.Header("ACTIONS");
        if (rows.Link("Delete saves", "Asks first.", "2 cards")) Question();
        if (rows.KeyRow("Accelerate", "Left Shift"))
            CaptureKey("Accelerate", [](ImGuiKey key) { return Say("key", ImGui::GetKeyName(key)), true; });
        rows.Info("Serial", "PDMU-00001");
        rows.Progress("Copying your disc image (1 of 2)", 0.42f);
        rows.Progress("Waiting for the server", -1);
        rows.Achievement({}, {"First lap", "Finish a lap.", "", 10, true});
        rows.Achievement({}, {"Clean driver", "Finish a race without touching the wall.",
                              "A secret of the track.", 50, false});
        rows.Note("The last words of the page stand below its last row, and a pad reaches them too.", false);
        if (rows.selected_label != selected) Say("selected", rows.selected_label);
        selected = rows.selected_label;
        help = rows.selected_help;
    }

    void DrawHelp() const {
        const DashFrame& f = Current();
        const ImVec2 min = f.At(972, 146);
        const float height = 64 * f.scale + TextSize(f.Body(), help, 15, 224).y;
        DrawHighlight(min, {min.x + 260 * f.scale, min.y + height}, 0.07f);
        DrawText(f.Emphasis(), white, selected, f.At(990, 164), 16, 224);
        DrawText(f.Body(), White(168), help, f.At(990, 192), 15, 224);
    }

    std::array<ImFont*, 3> fonts = LoadFonts();
    cvf::MemorySettings store;
    ListState list;
    Backdrop backdrop;
    TextureRef picture;
    std::string selected, help;
    bool first = true;
};

static size_t RecordedBytes() {
    std::error_code none_yet;
    const uintmax_t bytes = std::filesystem::file_size(SDL_getenv("SDL_DISKAUDIOFILE"), none_yet);
    return none_yet ? 0 : (size_t)bytes;
}

// Waits until the recording is so much longer.
static void Record(size_t milliseconds) {
    for (const size_t end = RecordedBytes() + milliseconds * 48 * 2 * sizeof(float); RecordedBytes() < end;)
        SDL_Delay(2);
}

// Until now. It grows while it is read.
static bool IsSilentSince(size_t position) {
    std::string bytes(RecordedBytes() - position, '\0');
    std::ifstream recording(SDL_getenv("SDL_DISKAUDIOFILE"), std::ios::binary);
    recording.seekg((std::streamoff)position).read(bytes.data(), (std::streamsize)bytes.size());
    return bytes.find_first_not_of('\0') == std::string::npos;
}

// One after the other, each with silence around it. Until the device is open nothing is heard.
static int PlaySounds() {
    InitUiSounds();
    int sound = 0;
    for (const size_t length : {45, 195, 120, 50, 180, 980, 420, 1600}) {
        for (bool heard = false; !heard;) {
            // The first one's recording begins anew: the try to open the device leaves one of its own.
            const size_t before = sound ? RecordedBytes() : 0;
            PlayUiSound((UiSound)sound);
            Record(length + 300);
            if (IsSilentSince(before)) SDL_Delay(350); // it may still come, until it is too late
            heard = !IsSilentSince(before);
        }
        Record(length); // the rest of one that came late
        sound++;
    }
    ShutdownUiSounds();
    return 0;
}

// While nobody wants to hear anything the device is closed, and nothing is recorded.
static int PlayAfterRest() {
    InitUiSounds();
    for (size_t before = 0; !before || before != RecordedBytes(); SDL_Delay(500)) before = RecordedBytes();
    std::filesystem::resize_file(SDL_getenv("SDL_DISKAUDIOFILE"), 0);
    PlayUiSound(UiSound::Accept);
    while (IsSilentSince(0)) Record(10);
    Record(500);
    ShutdownUiSounds();
    return 0;
}

// As long as the standard input is open.
static int PlayClicks() {
    InitUiSounds();
    for (pollfd input = {0, POLLIN, 0}; poll(&input, 1, 200) == 0;) PlayUiSound(UiSound::Accept);
    if (!ShutdownUiSounds()) std::_Exit(0);
    return 0;
}

int main(int count, char** words) {
    TrySoundForParent(count, words);
    if (!std::strcmp(words[1], "sounds")) return PlaySounds();
    if (!std::strcmp(words[1], "rest")) return PlayAfterRest();
    if (!std::strcmp(words[1], "clicks")) return PlayClicks();
    SDL_Window* window = OpenWindow({words[1], count > 2 && !std::strcmp(words[2], "fullscreen")});
    if (!window) return 1;
    StartDrawing(window);
    InitUiSounds();
    Widgets widgets;
    const int status = RunLoop(window, widgets, {});
    widgets.PrintSettings();
    ShutdownUiSounds();
    StopDrawing();
    CloseWindow(window);
    return status;
}
