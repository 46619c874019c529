// The install page for games of the Xbox 360: copies found on this PC, and what the page says of them.
#pragma once

namespace cvf::hub {

void AddPortSources(); // once, before the launcher starts

} // namespace cvf::hub
