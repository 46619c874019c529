// The one waiting request for a screenshot. Any thread may ask; the presenter takes the request when the next
// frame is complete, with everything that is drawn over the game, writes the file and says how it went.
#pragma once

#include "base/types.h"

#include <vector>

bool screenshot_request(const char* path); // replaces a waiting one; false when there is no picture to come
u32 screenshot_completed_count();          // requests served so far
u32 screenshot_last_result();              // 1 = the last one's file was written

// The presenter's side.
bool screenshot_pending();
bool screenshot_take_request(char* path, i32 size);
// Writes the file while the game goes on, and reports how it went. Pixels as for write_png.
void screenshot_write(const char* path, std::vector<u32> pixels, u32 width, u32 height);
bool screenshot_report_result(int ok);
