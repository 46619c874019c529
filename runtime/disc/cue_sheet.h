// A cue sheet: which data files make up a disc, and where in them its tracks and gaps lie. Reading one never
// fails on content; what is wrong with it stands in the fields, and its callers decide.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct CueFile {
    std::string name; // as written in the sheet
    std::filesystem::path path;
    u8 binary;
    u8 exists;
    u32 line; // of the sheet, from 0
};

// Positions and lengths in sectors; positions count from the start of the file.
struct CueTrack {
    i32 number;
    u8 audio;
    u64 file_index;
    u32 index1;
    u32 index0;
    u8 has_index0;
    u32 pregap;
    u32 postgap;
};

struct CueSheet {
    u8 read;         // the file could be read
    u8 bad_position; // some position or gap is no time of a disc (00:00:00 to 99:59:74)
    std::vector<CueFile> files;
    std::vector<CueTrack> tracks;
};

CueSheet cue_parse(const std::filesystem::path& path);

// Everything it names can be mounted: the files are there, and its tracks lie in them.
int cue_sheet_is_complete(const CueSheet& sheet);
int cue_sheet_has_non_binary_file(const CueSheet& sheet);
u64 cue_sheet_first_data_file(const CueSheet& sheet);
int cue_file_is_only_audio(const std::vector<CueTrack>& tracks, u64 file_index); // 0 when no track is in it
