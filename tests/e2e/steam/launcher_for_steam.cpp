// The launcher as it is, with the artwork for Steam from the test's own server.
#include "start/launcher.h"

#include "support/sample_discs.h"

#include <cstdlib>

int main(int count, char** words) {
    cvf::hub::HubInfo hub = cvf::hub::PindleDashmire(sample_discs);
    hub.steam_art_base_url = std::getenv("STEAM_ART");
    return cvf::hub::RunLauncher(hub, count, words);
}
