// The sample game's executable in the memory of a console without BIOS, with its compiled code in force.
#pragma once

#include "base/types.h"

#include <string>

namespace sample_code {

constexpr u32 RETURN_ADDRESS = 0x80000100; // nothing runs there

void load();
u32 function(const std::string& name); // its address

// Calls a guest function as the dispatcher does, and in the interpreter alone; answers its result.
u32 call(u32 entry, u32 a0 = 0, u32 a1 = 0);
u32 interpret(u32 entry, u32 a0 = 0, u32 a1 = 0);

} // namespace sample_code
