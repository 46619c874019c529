#include "pages/pages.h"

namespace cvf::hub {

void AddPages(App& app) {
    app.pages[(size_t)Page::Home] = DrawHome;
    app.pages[(size_t)Page::Game] = DrawGamePage;
}

} // namespace cvf::hub
