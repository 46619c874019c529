// What the launcher asks of a disc image before it is installed: which disc it is, how large, and which files
// belong to it. Only a few sectors are read, with the game program's own reader. A disc is known by its
// serial alone, so any good dump is accepted.
#pragma once

#include "work/hub.h"

#include "disc/cue_sheet.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <utility>

namespace cvf::hub {

std::string LowerExtension(const std::string& path); // ".cue"; empty when there is none
bool IsDiscImageName(const std::string& path);       // a cue sheet or a data file, by its extension

// A .cue and a .bin that were renamed together stay a pair: when the only file that a sheet names is gone,
// the data file beside it with the sheet's own name takes its place, unless the sheet's tracks don't fit it.
CueSheet ReadCueSheet(const std::string& path);

// Of all tracks of a sheet; 0 when nothing is there.
long long DiscImageSize(const std::string& path);
// See disc_serial; empty when it is no disc of the console.
std::string ReadDiscSerial(const std::string& path);

// A copy that was broken off: its sectors are whole ones of 2352 bytes, but for the last.
bool EndsWithinASector(const std::string& path);

// The image ends within one of its files, or has music that can't be read. The game may run all the same.
bool LacksParts(const std::string& path);

// The cue sheet beside a data file that names it, a complete one if there is any. Empty when none does.
std::string FindSheetOfDataFile(const std::string& path);

// The data files that cue sheets beside them name. The sheets of a folder are read once.
class NamedTracks {
  public:
    bool Contains(const std::filesystem::path& data_file);

  private:
    using File = std::pair<uint64_t, uint64_t>; // its disk and its number there, as names differ in case
    std::map<std::filesystem::path, std::set<File>> folders;
};

std::string DescribeDisc(const std::string& serial); // "the USA disc of ...", for use in a sentence

} // namespace cvf::hub
