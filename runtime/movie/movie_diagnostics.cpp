#include "base/diagnostics.h"

#include "movie/mdec.h"
#include "movie/mdec_state.h"

void movie_diagnostics(Diagnostics& out) {
    const MdecState::Work& work = mdec.work;
    const MdecStatistics& s = work.statistics;
    out.add("status", Hex{mdec_get_status()}, "command", Hex{work.command}, "expected", work.expected,
            "received", work.received, "output_bytes", work.output_length, "output_read",
            work.output_position);
    out.add("depth", work.depth, "signed", work.signed_output, "bit15", work.bit15, "block", work.block,
            "busy", work.busy, "dma_in", work.dma_in, "dma_out", work.dma_out);
    out.add("macroblocks", s.macroblocks, "blocks", s.blocks, "stop_reason", s.stop_reason, "stop_position",
            s.stop_position, "input_halves", s.input_halves, "dma_words", s.dma_words, "output_words",
            s.output_words, "empty_reads", s.empty_reads);
    out.add("last_picture_cycle", mdec_last_decode_cycle == MDEC_NEVER ? -1 : (i64)mdec_last_decode_cycle);
}
