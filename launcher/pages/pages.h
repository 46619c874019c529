// The pages of the launcher, each a function that draws it and takes what the player does there.
#pragma once

#include "app/app.h"

namespace cvf::hub {

void DrawHome(App& app);
void DrawGamePage(App& app);

void AddPages(App& app);

} // namespace cvf::hub
