// Where the game that this program was made for keeps what the runtime's reports and traces look at. They
// are no condition for running: another game just has other things there, as far as its linker doesn't
// put the same.
#pragma once

// Functions that run once a frame and whose calls are counted.
#define GAME_FRAME_FUNCTION 0x8001A954u
#define GAME_DISPLAY_FUNCTION 0x80046264u

// Callbacks by number, and which are set; misaligned addresses mostly come from here.
#define GAME_CALLBACKS 0x800DFEE0u
#define GAME_CALLBACK_MASK 0x800DFF0Cu

#define GAME_WATCHED_WORD 0x80079D44u // is known to be overwritten by mistake
#define GAME_OVERLAY 0x80165000u      // code that is loaded when it is needed
#define GAME_DATA_START 0x801C0000u   // no code is loaded from here on

// What the parity trace begins with and watches.
#define GAME_TRACED_THREAD 0xA000E35Cu
#define GAME_TRACE_TRIGGER 0x800CD3F8u
#define GAME_TRACE_WATCHES 0x801FEB78, 0x8006D9AC, 0x800CD3F8, 0x800CD3FC, 0x800CD404, 0x800200F4

// Halfwords in the scratchpad: where the view stands.
#define GAME_CAMERA_X 0x1F800176u
#define GAME_CAMERA_Y 0x1F800186u

// The scrolling tile background.
#define GAME_BG2D_LAYERS 0x800971F8u
#define GAME_BG2D_RINGS 0x800A21B8u
#define GAME_BG2D_MAP_SIZE 0x800CD338u
#define GAME_BG2D_LAYER_STRIDE 0x8008EC10u
