// Guest code that ran interpreted, written down for the overlay compiler: a file that always holds the newest
// snapshot, a folder beside it with every distinct one, and a list of what came when.
#pragma once

#include "base/types.h"
#include "board/guest_memory.h"

#include <filesystem>
#include <string>
#include <vector>

enum { EVIDENCE_WORDS = 4096 / 4 / 32 };

// One page of RAM with what is known of it: which words ran, and where jumps landed, through which segment.
struct CapturedPage {
    u32 page;
    u8 bytes[4096];
    u32 executed[EVIDENCE_WORDS], entries[EVIDENCE_WORDS], segments[3][EVIDENCE_WORDS];
    u32 next_word; // behind the page; a jump at its end has its delay slot there
    u8 next_executed, next_entry, next_segments;
};

struct OverlaySnapshot {
    std::vector<CapturedPage> pages; // ascending
    u64 sequence = 0;
    u64 hash = 0; // of the text, once it is written
    u64 next_attempt_frame = 0;
    u32 retries = 0;

    size_t bytes() const { return pages.size() * sizeof(CapturedPage); }
};

// The pages of [start, end) that hold executed words; with `widen` also their neighbours' outside it.
OverlaySnapshot overlay_capture_take_snapshot(u32 start, u32 end, bool widen);

int overlay_capture_set_path(const std::string& path); // 0 = too long
void overlay_capture_history_init(bool on, const std::string& immutable_folder, const std::string& game);

std::string overlay_snapshot_text(const OverlaySnapshot& snapshot);
// The hash of what was stored, 0 when that failed. Without code that is new in this run nothing is written,
// and the answer stays the last one. From any thread.
u64 overlay_capture_write_snapshot(const OverlaySnapshot& snapshot, const char* reason);
