// Random commands, acknowledges and pauses against a second, much smaller model of the controller: a drive
// that never reads, told by its documented answers and delays alone.
#include "support/drive_guest.h"

struct DriveModel {
    enum { SECTORS = 300 };
    u64 now = 0;
    u8 flags = 0;
    Bytes answer;
    u64 posted = 0;
    bool line = false, line_used = true;

    u8 stat = 2, mode = 0, file = 0, channel = 0;
    i64 target = -150, reference = -1;
    bool far = false;
    bool queued = false, late = false;
    u8 queued_number = 0, late_number = 0;
    Bytes queued_parameters;
    u64 late_due = 0;

    void post(u8 number, Bytes bytes) {
        flags = number;
        answer = bytes;
        posted = now;
        line_used = false;
    }
    void answer_later(u8 number, u64 delay) {
        late = true;
        late_number = number;
        late_due = now + delay;
    }
    void run(u8 number, const Bytes& p) {
        late = false;
        switch (number) {
        case 0x01: stat |= 2; return post(3, {stat});
        case 0x02:
            if (p.size() >= 3) {
                auto binary = [](u8 b) { return (b >> 4) * 10 + (b & 15); };
                const i64 old = reference;
                target = reference = (binary(p[0]) * 60 + binary(p[1])) * 75 + binary(p[2]) - 150;
                far = std::abs(target - old) > 16;
            }
            return post(3, {stat});
        case 0x07:
            if (stat & 2) return post(5, {(u8)(stat | 1), 0x20});
            post(3, {stat});
            return answer_later(number, 30000);
        case 0x08:
            stat &= 0x1F;
            post(3, {stat});
            return answer_later(number, 30000);
        case 0x09: {
            const bool moving = stat & 0xA0;
            stat &= 0x5F;
            post(3, {stat});
            return answer_later(number, !moving ? 5000 : mode & 0x80 ? 1124584 : 2 * 1124584);
        }
        case 0x0A:
            stat = 2;
            post(3, {stat});
            return answer_later(number, 0x20000);
        case 0x0D:
            if (p.size() >= 2) file = p[0], channel = p[1];
            return post(3, {stat});
        case 0x0E:
            if (!p.empty()) mode = p[0];
            return post(3, {stat});
        case 0x0B:
        case 0x0C: return post(3, {stat});
        case 0x0F: return post(3, {stat, mode, 0, file, channel});
        case 0x13: return post(3, {stat, 1, 1});
        case 0x14: {
            const bool end = p.empty() || p[0] == 0 || p[0] == 0xAA;
            return post(3, {stat, 0, bcd((end ? SECTORS + 150 : 150) / 75)});
        }
        case 0x15:
        case 0x16:
            stat = (stat & 0x3F) | 0x40;
            post(3, {stat});
            return answer_later(number, far ? 1806336 : 2048);
        case 0x1A: post(3, {stat}); return answer_later(number, 33868);
        default: return post(5, {(u8)(stat | 1)});
        }
    }
    void answer_late() {
        late = false;
        if (late_number == 0x07) stat |= 2;
        if (late_number == 0x08) stat &= 0x1D;
        if (late_number == 0x09) stat &= 0xDF;
        if (late_number == 0x15 || late_number == 0x16) {
            stat = (stat & 0x9F) | 0x20;
            far = false;
        }
        late_number == 0x1A ? post(2, {stat, 0, 0x20, 0, 'S', 'C', 'E', 'A'}) : post(2, {stat});
    }
    void command(u8 number, const Bytes& parameters) {
        if (!flags) return run(number, parameters);
        queued = true;
        queued_number = number;
        queued_parameters = parameters;
    }
    void acknowledge(u8 bits) {
        flags &= ~bits;
        if (!flags && late && late_due <= now) answer_late();
        if (!flags && queued) {
            queued = false;
            run(queued_number, queued_parameters);
        }
    }
    void advance(u64 cycles) {
        const u64 end = now + cycles;
        if (!flags && late && late_due <= end) {
            now = late_due;
            answer_late();
        }
        now = end;
        if (flags && !line_used && now >= posted + 5000) line = line_used = true;
    }
};

TEST_F(DriveGuest, RandomCommandsAgainstASecondModel) {
    insert_data_disc(DriveModel::SECTORS);
    static const u8 numbers[] = {0x01, 0x02, 0x02, 0x07, 0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E,
                                 0x0F, 0x13, 0x14, 0x15, 0x16, 0x1A, 0x00, 0x05, 0x1F, 0x99};
    std::mt19937 random(3);
    for (int run = 0; run < 100; run++) {
        cdrom_init(nullptr);
        i_stat = 0;
        DriveModel model;
        std::string history;
        for (int step = 0; step < 200; step++) {
            const u32 action = random() % 4;
            if (action == 0) {
                const u8 number = numbers[random() % std::size(numbers)];
                Bytes parameters(random() % 4);
                for (u8& parameter : parameters) parameter = bcd(random() % 60);
                if (number == 0x14 && !parameters.empty()) parameters[0] = random() % 2 ? 1 : 0xAA;
                command(number, parameters);
                model.command(number, parameters);
                history += " command " + std::to_string(number);
            } else if (action == 1) {
                const u8 bits = random() % 4 ? 0x1F : (u8)(random() % 8);
                write(3, 1, bits);
                model.acknowledge(bits);
                history += " acknowledge " + std::to_string(bits);
            } else {
                const u32 cycles = random() % 3 ? random() % 8000 : random() % 3000000;
                psx_advance_cycles(cycles);
                run_due_events();
                model.advance(cycles);
                history += " wait " + std::to_string(cycles);
            }
            ASSERT_EQ(flags(), model.flags) << history;
            ASSERT_EQ((i_stat & 1u << IRQ_CDROM) != 0, model.line) << history;
            if (random() % 4 == 0) {
                ASSERT_EQ(response(), model.answer) << history;
                model.answer.clear();
            }
            if (random() % 4 == 0) i_stat = model.line = 0;
        }
    }
}
