// The header of an Xbox 360 program. Its title ID tells which game a folder or a disc image holds.
#pragma once

#include <cstdint>
#include <istream>
#include <string_view>

namespace cvf {

bool IsDefaultXex(std::string_view file_name); // in any letter case, as on the console

// From the stream's place on, where the program has `size` bytes. 0: no program, or it tells no title.
uint32_t ReadXexTitleId(std::istream& file, uint64_t size);

} // namespace cvf
