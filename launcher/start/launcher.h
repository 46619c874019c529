// The launcher's program: command line, window, application, and the loop that runs them.
#pragma once

#include "work/hub.h"

namespace cvf::hub {

int RunLauncher(const HubInfo& definition, int count, char** words); // the exit status

} // namespace cvf::hub
