// Finds the code in an image and divides it into functions: follows the control flow from known
// entries, reads jump tables, and takes addresses built in registers or lying in data for entries when
// real code is there.
#pragma once

#include "guest_code.h"
#include "mips.h"

#include <unordered_set>

struct Function {
    u32 entry;
    u32 end;                       // behind its last instruction; may span words that aren't code
    std::vector<u32> labels;       // where it can be resumed, ascending
    std::vector<u32> more_entries; // labels that other code calls, ascending
    bool has_label(u32 pc) const;
};

struct Discovery {
    std::vector<Function> functions;  // ascending by entry, not overlapping
    std::vector<u32> unknown_targets; // jumped to, but no code is there; ascending
    std::unordered_set<u32>
        code; // every instruction that runs by itself; a delay slot does only when jumped to
    std::unordered_set<u32> context_restores; // JR RA that ends a reload of a whole register context

    std::unordered_set<u32> computed_targets; // labels because a computed jump may lead anywhere among them

    std::unordered_set<u32> far_jumps; // constant addresses given to JR and JALR, with their segment

    const Function* function_at(u32 pc) const;
};

struct DiscoveryOptions {
    bool whole_image = true; // also take what looks like functions between the known ones
};

Discovery discover(const GuestCode& code, const DiscoveryOptions& options);
