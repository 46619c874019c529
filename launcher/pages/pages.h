// The pages of the launcher, each a function that draws it and takes what the player does there.
#pragma once

#include "app/app.h"

namespace cvf::hub {

void DrawProjects(App& app);
void DrawHome(App& app);
void DrawGamePage(App& app);
void DrawInstallPage(App& app);
void DrawGameSettingsPage(App& app);
void DrawLauncherSettings(App& app);

void AddPages(App& app);

void DrawSupportedCard(const GameInfo& game, ImVec2 position, float width); // units wide

void ShowFolder(const std::string& path); // in the desktop's own window

// What goes on with a game, in red after a failure, with a bar below it while a job runs.
void DrawStateLine(const App& app, int game, const std::string& line, ImVec2 at, float size);

} // namespace cvf::hub
