// Devices raise their lines here; the processor's interrupt poll delivers.
#include "board/interrupts.h"
#include "board/clock.h"
#include "board/cpu_context.h"
#include "board/trace_rings.h"

HOT_STATE u32 i_stat = 0;
HOT_STATE u32 i_mask = 0;
u32* cause_word_ptr;

void sync_cause_ip2() {
    end_quiet_time();
    if (!cause_word_ptr) return;
    if (i_stat & i_mask & INTERRUPT_LINES)
        *cause_word_ptr |= CAUSE_IP2;
    else
        *cause_word_ptr &= ~CAUSE_IP2;
}

void set_cause_word_ptr(u32* word) {
    cause_word_ptr = word;
    sync_cause_ip2();
}

void psx_raise_irq(u32 line, u32 argument) {
    i_stat |= 1u << (line & 31);
    sync_cause_ip2();
    if (irq_trace_enabled) irq_trace_record(line, argument);
}
