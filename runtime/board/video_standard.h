// How long a picture of the television standard takes, and where in it the console stands.
#pragma once

#include "base/types.h"

C_LINKAGE_BEGIN

extern u32 cycles_per_frame;
extern u32 video_cycles_per_line;
extern i32 video_lines_per_frame;
extern u32 video_is_pal;
extern u32 frame_cycles; // since the frame began

int set_video_standard(int pal);
int get_video_standard(void);
u32 get_video_standard_changes(void);

C_LINKAGE_END
