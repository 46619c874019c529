// The launcher's command line.
#pragma once

#include "dash/input.h"

#include <string>
#include <vector>

namespace cvf::hub {

struct Options {
    std::string view = "home";
    int hover = -1;
    bool offline = false;
    int frames = 45;
    int test_install = -1;
    int test_play = -1;
    int test_download = -1;
    std::string test_install_path;
    std::string screenshot;
    std::vector<dash::NavAction> presses;
    std::string release_server;
};

Options ParseOptions(int count, char** words);

} // namespace cvf::hub
