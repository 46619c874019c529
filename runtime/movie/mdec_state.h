// What the movie decoder's registers and its arithmetic share. Nobody else includes this.
#pragma once

#include "base/types.h"

enum {
    MDEC_INPUT_HALVES = 2 * 0xFFFF, // the longest command
    MDEC_OUTPUT_BYTES = 0x800000,   // more than the longest command can decode to
};

enum MdecDepth { DEPTH_4BIT, DEPTH_8BIT, DEPTH_24BIT, DEPTH_15BIT };
enum MdecStop { STOP_INPUT_USED = 1, STOP_CR, STOP_CB, STOP_Y1 };

struct MdecStatistics {
    u32 macroblocks, blocks, stop_reason, stop_position, input_halves, dma_words, output_words, empty_reads;
};

struct MdecState {
    // Cleared by the control register's reset.
    struct Work {
        u32 command;
        u32 expected, received; // half-words
        u32 output_length, output_position;
        u8 bit15, signed_output, depth, block, busy, dma_in, dma_out;
        u32 last_status;
        MdecStatistics statistics;
    } work;
    u8 luma_quant[64], chroma_quant[64];
    i16 scale[8][8];
};

extern MdecState mdec;
extern i16 mdec_input[MDEC_INPUT_HALVES];
extern u8 mdec_output[MDEC_OUTPUT_BYTES];

void mdec_decode();
void mdec_self_test();
