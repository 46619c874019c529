#include "board/video_standard.h"

struct VideoTiming {
    u32 cycles_per_frame;
    u32 cycles_per_line;
    i32 lines_per_frame;
};
static const VideoTiming ntsc = {564480, 2146, 263};
static const VideoTiming pal = {677376, 2157, 314};

u32 cycles_per_frame = ntsc.cycles_per_frame;
u32 video_cycles_per_line = ntsc.cycles_per_line;
i32 video_lines_per_frame = ntsc.lines_per_frame;
u32 video_is_pal;
u32 frame_cycles;
static u32 video_standard_changes;

int set_video_standard(int is_pal) {
    if (video_is_pal == (is_pal != 0)) return 0;
    const VideoTiming& timing = is_pal ? pal : ntsc;
    cycles_per_frame = timing.cycles_per_frame;
    video_cycles_per_line = timing.cycles_per_line;
    video_lines_per_frame = timing.lines_per_frame;
    video_is_pal = is_pal != 0;
    video_standard_changes++;
    return 1;
}

int get_video_standard() { return (int)video_is_pal; }
u32 get_video_standard_changes() { return video_standard_changes; }
