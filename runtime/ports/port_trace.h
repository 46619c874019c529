// The port's own calls into its diagnostics.
#pragma once

#include "ports/controller_port_state.h"
#include "ports/port_diagnostics.h"

PortDiagnostics& port_counters();
void port_trace_exchange(const PortState& before, u8 sent);
void port_trace_data_write(u8 byte);
void port_trace_acknowledge(u32 i_stat_before);
