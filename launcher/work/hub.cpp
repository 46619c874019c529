/*
 * Holds the one definition that the launcher reads through Hub and Catalog. SetHub replaces it in
 * place without a lock, so it has to run before other threads read and before anyone keeps
 * pointers into the catalogue.
 */
#include "work/hub.h"

#include <algorithm>

namespace cvf::hub {

static HubInfo& Definition() {
    static HubInfo& definition = *new HubInfo; // stays: a search may still go on when the program ends
    return definition;
}

const HubInfo& Hub() { return Definition(); }
const std::vector<GameInfo>& Catalog() { return Hub().catalog; }
int GameCount() { return (int)Catalog().size(); }
void SetHub(HubInfo definition) { Definition() = std::move(definition); }

const DiscVariant* GameInfo::FindDiscVariant(std::string_view serial) const {
    const auto found = std::find_if(variants.begin(), variants.end(),
                                    [&](const DiscVariant& variant) { return variant.serial == serial; });
    return found == variants.end() ? nullptr : &*found;
}

std::string GameInfo::Regions() const {
    std::string text;
    // Three discs give "USA, Europe or Japan", two "USA or Europe", none an empty text.
    for (size_t i = 0; i < variants.size(); i++)
        text += (i == 0 ? "" : i + 1 == variants.size() ? " or " : ", ") + std::string(variants[i].region);
    return text;
}

} // namespace cvf::hub
