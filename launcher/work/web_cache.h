// What was fetched from the web once and is kept as files: pictures for good, the facts about a project for a
// day. Nothing is saved that couldn't be read. Any thread.
#pragma once

#include "work/hub.h"
#include "work/image.h"

#include <atomic>
#include <string>

namespace cvf::hub {

struct WebAccess {
    bool online = true;
    const std::atomic<bool>& stop; // ends a download
};

bool ReadPicture(const std::string& path, Picture* out);

// The picture in the file STEM.png or STEM.jpg, else the one at the address, which may be empty.
bool FetchPicture(const std::string& stem, const std::string& url, const WebAccess& web, Picture* out);

struct ProjectFacts {
    enum { Loading, Known, Unreachable } state = Loading;
    std::string description;
    std::string updated; // "5 Mar 2024", or nothing
    int stars = -1;      // negative: unknown
};

// From what the repository's server answers; false when that isn't about a repository.
bool ParseProject(const std::string& document, ProjectFacts* out);

// From the file, unless it is a day old and the server answers.
ProjectFacts FetchProject(const std::string& path, const std::string& url, const WebAccess& web);

} // namespace cvf::hub
