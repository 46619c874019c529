// The discs of the sample game, as far as tests of the launcher need to know them.
#pragma once

#include "work/hub.h"

static const std::vector<cvf::hub::DiscVariant> sample_discs = {
    {"PDMU-00001", "USA", "usa", "sample.cue", "", "", "", ""},
    {"PDME-00001", "Europe", "eur", "europe.cue", "", "", "", ""},
};
