// The launcher as it is, with pictures and two other projects from the test's own server.
#include "start/launcher.h"

#include "support/sample_discs.h"

#include <cstdlib>

int main(int count, char** words) {
    cvf::hub::HubInfo hub = cvf::hub::PindleDashmire(sample_discs);
    hub.art_base_url = std::getenv("ART_SERVER");
    const std::string card = hub.art_base_url + "card.png", wide = hub.art_base_url + "wide.jpg?size=full";
    hub.catalog[0].grid_path = "grid.png";
    hub.catalog[0].hero_url = "hero.jpeg";
    hub.catalog[0].logo_path = "logo.png";
    hub.project_rows = {{"Lantern Harbour", "somebody", "lantern", card.c_str(), wide.c_str(), true},
                        {"Copper Orchard", "somebody", "orchard", "", "", false}};
    return cvf::hub::RunLauncher(hub, count, words);
}
