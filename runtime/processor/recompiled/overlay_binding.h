// What code calls that was compiled while the game ran: the runtime by name, as code linked into the program
// does, and through the table what only overlays need. Defines what the program looks for in the library.
#pragma once

#define OVERLAY_CODE
#include "processor/recompiled/abi_table.h"

static const RuntimeAbiTable* runtime_table;

#include "overlay_interface.h"
#include "processor/recompiled/linked_binding.h"

#define EXPORTED __attribute__((visibility("default")))

extern const char OVERLAY_INTERFACE; // of the program that this was compiled for

EXPORTED const char* overlay_interface(void) { return &OVERLAY_INTERFACE; }
EXPORTED u32 overlay_abi(void) { return OVERLAY_ABI; }
EXPORTED u64 overlay_pair_id(void) { return OVERLAY_PAIR; }
EXPORTED void overlay_init(const RuntimeAbiTable* table) { runtime_table = table; }
EXPORTED void overlay_flush_cycles(void) { flush_cycles(); }

// The function was to go on at an address that it doesn't know; nothing has happened yet.
FORM_ROUTINE void give_up(void) { runtime_table->psx_native_bailout(); }
