#include "recompiled/random_program.h"

#include "board/guest_memory.h"

#include <cstring>

namespace {

enum : u32 { S0 = 16, LOOKED_AT = 22, ANYWHERE = 23, SP = 29, RA = 31 }; // s0 to s7 hold pointers
constexpr u32 counters[] = {30, 27, 26, 25};                             // of loops within each other
constexpr u32 frame_bytes = 40;

constexpr u32 three(u32 function, u32 s, u32 t, u32 d, u32 shift = 0) {
    return s << 21 | t << 16 | d << 11 | shift << 6 | function;
}
constexpr u32 immediate(u32 opcode, u32 s, u32 t, u32 value) {
    return opcode << 26 | s << 21 | t << 16 | (value & 0xFFFF);
}
enum : u32 {
    BLTZ = 1,
    ADDIU = 9,
    ANDI = 12,
    LUI = 15,
    BEQ = 4,
    BNE = 5,
    BLEZ = 6,
    BGTZ = 7,
    LW = 35,
    SW = 43
};

class Writer {
  public:
    explicit Writer(u32 seed) : random(seed) {}

    std::vector<u32> program() {
        function_count = 5 + pick(5);
        for (u32 n = 0; n < function_count; n++) functions.push_back(new_label());
        for (u32 n = 0; n < function_count; n++) function(n);
        for (const Jump& jump : jumps) {
            const u32 target = labels[jump.label];
            if (words[jump.at] >> 26 == 2 || words[jump.at] >> 26 == 3)
                words[jump.at] |= (random_program_start + 4 * target) >> 2 & 0x3FFFFFF;
            else
                words[jump.at] |= (target - jump.at - 1) & 0xFFFF;
        }
        return words;
    }

  private:
    struct Jump {
        u32 at, label;
    };
    struct Loop {
        u32 top, end;
    };
    enum Kind { COMPUTES, MIXED, GEOMETRY }; // of the instructions in a loop

    std::mt19937 random;
    std::vector<u32> words, labels, functions, places;
    std::vector<Jump> jumps;
    std::vector<Loop> loops; // around the code that is being written
    u32 function_count = 0, current = 0;
    Kind kind = MIXED;

    u32 pick(u32 count) { return random() % count; }
    bool one_in(u32 count) { return pick(count) == 0; }

    void emit(u32 word) { words.push_back(word); }
    u32 new_label() { return labels.push_back(0), (u32)labels.size() - 1; }
    void place(u32 label) {
        labels[label] = (u32)words.size();
        places.push_back(label);
    }
    void jump(u32 word, u32 label) {
        jumps.push_back({(u32)words.size(), label});
        emit(word);
    }

    // Any register may be read, those that hold the program together aren't written.
    u32 source() { return one_in(12) ? pick(32) : one_in(10) ? 0 : target(); }
    u32 target() {
        if (one_in(40)) return 0;
        const u32 n = 1 + pick(16);
        return n == 16 ? 24 : n;
    }
    u32 pointer() {
        if (one_in(5)) return SP;
        if (kind != COMPUTES && one_in(10)) return ANYWHERE;
        return one_in(12) ? LOOKED_AT : S0 + pick(6);
    }
    u32 offset(u32 bytes) {
        const u32 reach = one_in(4) ? 2048 : 64;
        return (pick(reach) - (one_in(4) ? reach / 2 : 0)) & ~(bytes - 1);
    }

    void compute() {
        static const u8 functions[] = {0x04, 0x06, 0x07, 0x21, 0x21, 0x21, 0x23, 0x24,
                                       0x25, 0x26, 0x27, 0x2A, 0x2B, 0x25, 0x20, 0x22};
        static const u8 shifts[] = {0, 2, 3};
        const u32 opcode = ADDIU + pick(7);
        switch (pick(5)) {
        case 0:
        case 1: return emit(three(functions[pick(16)], source(), source(), target()));
        case 2: return emit(three(shifts[pick(3)], 0, source(), target(), pick(32)));
        default: return emit(immediate(opcode, opcode == LUI ? 0 : source(), target(), random()));
        }
    }

    void load() {
        static const struct {
            u8 opcode, bytes;
        } loads[] = {{32, 1}, {33, 2}, {35, 4}, {35, 4}, {35, 4}, {36, 1}, {37, 2}, {34, 1}, {38, 1}};
        const auto& [opcode, bytes] = loads[pick(9)];
        emit(immediate(opcode, pointer(), target(), offset(bytes)));
    }

    void store() {
        static const struct {
            u8 opcode, bytes;
        } stores[] = {{40, 1}, {41, 2}, {43, 4}, {43, 4}, {42, 1}, {46, 1}};
        const auto& [opcode, bytes] = stores[pick(kind == COMPUTES && !one_in(10) ? 4 : 6)];
        emit(immediate(opcode, pointer(), source(), offset(bytes)));
    }

    void multiplier() {
        switch (pick(7)) {
        case 0:
        case 1: return emit(three(0x18 + pick(4), source(), source(), 0));
        case 2: return emit(three(0x11 + 2 * pick(2), source(), 0, 0));
        default: return emit(three(0x10 + 2 * pick(2), 0, 0, target()));
        }
    }

    void geometry() {
        static const u32 commands[] = {0x4A180001, 0x4A280030, 0x4B400006, 0x4A486012, 0x4B58002D,
                                       0x4A780010, 0x4A680029, 0x4B90003D, 0x4AA00428};
        const u32 data = pick(28), control = pick(31);
        switch (pick(10)) {
        case 0:
        case 1: return emit(commands[pick(9)]);
        case 2: return emit(0x48800000 | source() << 16 | data << 11);    // mtc2
        case 3: return emit(0x48C00000 | source() << 16 | control << 11); // ctc2
        case 4: return emit(0x48400000 | target() << 16 | control << 11); // cfc2
        case 5:
        case 6: return emit(immediate(50, pointer(), data, offset(4))); // lwc2
        case 7: return emit(immediate(58, pointer(), data, offset(4))); // swc2
        default: return emit(0x48000000 | target() << 16 | data << 11); // mfc2
        }
    }

    void instruction() {
        const u32 chance = pick(100);
        if (chance < 30) return load();
        if (chance < 42) return store();
        if (chance < 50) return multiplier();
        if (chance < 54) return emit(0);
        if (kind == GEOMETRY && chance < 75) return geometry();
        if (kind == MIXED && chance < 57) return geometry();
        if (kind == MIXED && chance == 57) return emit(0x40000000 | target() << 16 | 12 << 11); // mfc0
        if (chance < 62) { // on to the next element
            const u32 p = S0 + pick(6);
            return emit(immediate(ADDIU, p, p, 4 * (1 + pick(4))));
        }
        compute();
    }

    void block(u32 longest) {
        for (u32 n = pick(longest + 1); n > 0; n--) instruction();
    }

    void branch(u32 label) {
        if (one_in(2)) { // values seldom are equal, single bits often
            const u32 bit = 1 + pick(15);
            emit(immediate(ANDI, source(), bit, 1u << pick(4)));
            if (one_in(3)) instruction();
            jump(immediate(BEQ + pick(2), bit, 0, 0), label);
        } else {
            switch (pick(6)) {
            case 0:
            case 1: jump(immediate(BEQ + pick(2), source(), source(), 0), label); break;
            case 2: jump(immediate(BLEZ, source(), 0, 0), label); break;
            case 3: jump(immediate(BGTZ, source(), 0, 0), label); break;
            default: jump(immediate(1, source(), pick(2) + (one_in(20) ? 16 : 0), 0), label); break;
            }
        }
        if (one_in(30)) place(new_label()); // others jump into the slot
        instruction();
    }

    void choice(u32 depth) {
        const u32 other = new_label(), end = new_label();
        branch(other);
        statements(depth + 1, 2);
        if (one_in(2)) {
            jump(one_in(2) ? 2u << 26 : immediate(BEQ, 0, 0, 0), end);
            instruction();
        }
        place(other);
        statements(depth + 1, 2);
        place(end);
    }

    void counted_loop(u32 depth) {
        const u32 counter = counters[loops.size()], rounds = 1 + pick(one_in(4) ? 200 : 12);
        const bool counts_up = one_in(4);
        const u32 count = immediate(ADDIU, counter, counter, counts_up ? 1 : ~0u);
        const Loop loop{new_label(), new_label()};
        const Kind outer = kind;
        if (one_in(2)) kind = (Kind)pick(3);
        emit(immediate(ADDIU, 0, counter, counts_up ? 0 - rounds : rounds));
        place(loop.top);
        loops.push_back(loop);
        statements(depth + 1, 3);
        const bool counts_in_slot = one_in(4);
        if (!counts_in_slot) emit(count);
        block(1);
        jump(immediate(one_in(2) ? BNE : counts_up ? BLTZ : BGTZ, counter, 0, 0), loop.top);
        counts_in_slot ? emit(count) : instruction();
        loops.pop_back();
        place(loop.end);
        kind = outer;
    }

    // Until an interrupt has changed a word, or a device answers otherwise; some give up after a while.
    void waiting_loop() {
        const u32 top = new_label(), end = new_label(), seen = 1 + pick(15), now = 1 + pick(15);
        const u32 base = one_in(4) ? ANYWHERE : LOOKED_AT, at = 4 * pick(16), counter = counters[3];
        const bool gives_up = one_in(3), counts_up = one_in(4);
        const u32 rounds = 1 + pick(2000), count = immediate(ADDIU, counter, counter, counts_up ? 1 : ~0u);
        emit(immediate(LW, base, seen, at));
        if (gives_up) emit(immediate(ADDIU, 0, counter, counts_up ? 0 - rounds : rounds));
        if (one_in(2)) block(3);
        place(top);
        for (u32 n = pick(3); n > 0; n--) waiting_instruction();
        emit(immediate(LW, base, now, at));
        for (u32 n = pick(4); n > 0; n--) one_in(2) ? emit(0) : waiting_instruction();
        if (gives_up) {
            const bool behind_zero = one_in(2); // it counts on below the way out
            if (!behind_zero) emit(count);
            jump(immediate(!behind_zero ? BEQ : counts_up ? BGTZ : BLTZ, counter, 0, 0), end);
            waiting_instruction();
            if (behind_zero) emit(count);
        }
        jump(immediate(BEQ, seen, now, 0), top);
        one_in(2) ? emit(0) : waiting_instruction();
        place(end);
    }
    void waiting_instruction() {
        if (one_in(3)) return emit(immediate(LW, LOOKED_AT, 8 + pick(8), 4 * pick(16)));
        if (one_in(3)) return compute();
        emit(immediate(ADDIU, S0 + pick(8), 8 + pick(8), random()));
    }

    void call() {
        if (current + 1 == function_count) return;
        jump(3u << 26, functions[current + 1 + pick(function_count - current - 1)]);
        instruction();
    }

    // Out of loops, to their next round, or wherever there is a label.
    void odd_jump() {
        u32 label = !loops.empty() && one_in(2) ? loops.back().top : places[pick((u32)places.size())];
        if (!loops.empty() && one_in(2)) label = loops[pick((u32)loops.size())].end;
        branch(label);
    }

    void statement(u32 depth) {
        const u32 chance = pick(100);
        if (depth < 4 && loops.size() < 3 && chance < 22) return counted_loop(depth);
        if (depth < 4 && chance < 40) return choice(depth);
        if (chance < 48) return waiting_loop();
        if (chance < 54) return call();
        if (chance < 60) return odd_jump();
        block(12);
    }
    void statements(u32 depth, u32 longest) {
        for (u32 n = 1 + pick(longest); n > 0; n--) statement(depth);
    }

    void function(u32 n) {
        current = n;
        kind = (Kind)pick(3);
        place(functions[n]);
        for (u32 fill = pick(4); fill > 0; fill--) instruction(); // begins anywhere in a cache line
        emit(immediate(ADDIU, SP, SP, -frame_bytes));
        const u32 saved = pick(6);
        for (u32 i = 0; i < saved; i++) emit(immediate(SW, SP, S0 + i, 12 + 4 * i));
        emit(immediate(SW, SP, RA, frame_bytes - 4));
        const size_t start = words.size();
        do statements(0, 5);
        while (words.size() < start + 60);
        emit(immediate(LW, SP, RA, frame_bytes - 4));
        for (u32 i = 0; i < saved; i++) emit(immediate(LW, SP, S0 + i, 12 + 4 * i));
        block(2);
        emit(three(8, RA, 0, 0));
        emit(immediate(ADDIU, SP, SP, frame_bytes));
    }
};

} // namespace

std::vector<u32> random_program(u32 seed) { return Writer(seed).program(); }

void prepare_for_random_program(CpuContext* ctx, const std::vector<u32>& places, std::mt19937& random) {
    static const u32 segments[] = {0, 0x80000000, 0xA0000000};
    const auto in_ram = [&] { return (random() % 8 ? 0x80000000 : 0) + 0x110000 + (random() & 0xDFFFC); };
    for (u32 n = S0; n <= LOOKED_AT; n++) ctx->gpr[n] = in_ram();
    if (random() % 8 == 0) ctx->gpr[S0 + random() % 6] = 0x1F800000 + (random() & 0x1FC);
    switch (random() % 4) {
    case 0: ctx->gpr[ANYWHERE] = 0x1F801070 - 4 * (random() % 8); break; // steady answers within reach
    case 1: ctx->gpr[ANYWHERE] = 0x1F801100 + (random() & 0x7C); break;
    case 2: ctx->gpr[ANYWHERE] = 0x1F800100 + (random() & 0xFC) + segments[random() % 3]; break;
    default: ctx->gpr[ANYWHERE] = in_ram();
    }
    for (const u32 counter : counters) ctx->gpr[counter] = random() % (random() % 2 ? 8 : 300);
    ctx->gpr[SP] = 0x80180000 + (random() & 0xFFFC);
    if (random() % 4) ctx->gpr[RA] = places[random() % places.size()];
    for (u32 frame = 0; frame < 8; frame++) // where the functions around it go on
        if (random() % 8)
            memcpy(guest_ram + (ctx->gpr[SP] & guest_ram_mask) + frame_bytes * (frame + 1) - 4,
                   &places[random() % places.size()], 4);
}
