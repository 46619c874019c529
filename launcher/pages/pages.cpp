/*
 * Enters the draw functions of the pages into app.pages, indexed by Page, and holds two helpers:
 * one opens a folder, the other writes the state of a game with its progress bar.
 */
#include "pages/pages.h"

#include "dash/drawing.h"
#include "dash/overlays.h"
#include "work/desktop.h"

#include <filesystem>

namespace cvf::hub {

void AddPages(App& app) {
    // DrawProjects indexes the project rows and divides by their count, so it is only entered when
    // there is at least one.
    if (!Hub().project_rows.empty()) app.pages[(size_t)Page::Projects] = DrawProjects;
    app.pages[(size_t)Page::Home] = DrawHome;
    app.pages[(size_t)Page::Game] = DrawGamePage;
    app.pages[(size_t)Page::Install] = DrawInstallPage;
    app.pages[(size_t)Page::GameSettings] = DrawGameSettingsPage;
    app.pages[(size_t)Page::Settings] = DrawLauncherSettings;
}

void ShowFolder(const std::string& path) {
    // A folder that nothing has written to yet is made first. An error here is dropped, since the
    // result of OpenFolder decides about the message.
    std::error_code ignored;
    std::filesystem::create_directories(path, ignored);
    if (!OpenFolder(path)) dash::ShowMessage("This folder can't be shown from here. It is " + path, true);
}

void DrawStateLine(const App& app, int game, const std::string& line, ImVec2 at, float size) {
    using namespace dash;
    const GameJobs& jobs = app.games[(size_t)game]->jobs;
    // A running job hides the error of an earlier one, so a retry isn't shown in red.
    const bool works = app.JobRuns(game), failed = !works && jobs.error;
    const ImU32 color = failed ? failure_red : White(works ? 216 : 183);
    DrawText(Current().Body(), color, line, at, size, 600);
    if (works)
        DrawProgressBar(white, {at.x, at.y + Px(30)}, {at.x + Px(400), at.y + Px(36)}, jobs.task.Progress());
}

} // namespace cvf::hub
