// What the launcher asks of a disc image before it is installed: which disc it is, how large, and which files
// belong to it. Only a few sectors are read, with the game program's own reader. A disc is known by its
// serial alone, so any good dump is accepted.
#pragma once

#include "work/hub.h"

#include <string>

namespace cvf::hub {

std::string LowerExtension(const std::string& path); // ".cue"; empty when there is none
bool IsDiscImageName(const std::string& path);       // a cue sheet or a data file, by its extension

long long DiscImageSize(const std::string& path);    // of all tracks of a sheet; 0 when nothing is there
std::string ReadDiscSerial(const std::string& path); // "ABCD-12345"; empty when it is no disc of the console

// The cue sheet beside a data file that names it, a complete one if there is any. Empty when none does.
std::string FindSheetOfDataFile(const std::string& path);

std::string DescribeDisc(const std::string& serial); // "the USA disc of ...", for use in a sentence

} // namespace cvf::hub
