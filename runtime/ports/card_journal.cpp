// Each frame has two places. The new bytes go into the one that doesn't count, then a single byte says that
// it does, so a kill at any moment leaves whole frames, in the order in which the game wrote them.
#include "ports/card_journal.h"

#include "base/checksums.h"
#include "ports/card_files.h"

#include <atomic>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

enum { FRAME_BYTES = 128, FRAMES = CARD_BYTES / FRAME_BYTES };
enum : i64 { ANY_TIME = -1 };
static const char KIND[16] = "memory card 1";

struct JournalImage {
    char kind[16];     // written last
    i64 file_times[2]; // in nanoseconds: the card's file, and the one that takes its place
    u8 newest[FRAMES]; // the place that counts
    u8 frames[2][FRAMES][FRAME_BYTES];
};

static i64 time_of(const std::string& file) {
    struct stat status;
    if (stat(file.c_str(), &status) != 0) return ANY_TIME;
    return status.st_mtim.tv_sec * 1000000000ll + status.st_mtim.tv_nsec;
}

// Who has the card's lock may have to wait for a killed program to let go of this one, too.
static bool take_lock(int file) {
    for (int tries = 0; tries < 50; tries++) {
        if (flock(file, LOCK_EX | LOCK_NB) == 0) return true;
        usleep(10000);
    }
    return false;
}

static JournalImage* map_file(int file) {
    struct stat status;
    if (fstat(file, &status) != 0 || status.st_uid != geteuid() || (status.st_mode & 0777) != 0600 ||
        !take_lock(file) || posix_fallocate(file, 0, sizeof(JournalImage)) != 0)
        return nullptr;
    void* const memory = mmap(nullptr, sizeof(JournalImage), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    return memory == MAP_FAILED ? nullptr : (JournalImage*)memory;
}

// The next start may come to the same card by another path.
static bool open_memory(CardJournal& journal, const std::string& card) {
    std::error_code error;
    const std::string path = std::filesystem::canonical(card, error).string();
    if (error) return false;
    journal.name = "/memory-card-" + sha256_of(path.data(), path.size()).substr(0, 32);
    journal.lock = shm_open(journal.name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (journal.lock < 0) return false;
    journal.image = map_file(journal.lock);
    if (journal.image) return true;
    close(journal.lock);
    journal.lock = -1;
    return false;
}

static bool belongs_to(const JournalImage& journal, i64 time) {
    return memcmp(journal.kind, KIND, sizeof KIND) == 0 &&
           (journal.file_times[0] == time || journal.file_times[1] == time ||
            journal.file_times[1] == ANY_TIME);
}

static void begin(JournalImage& journal, i64 time, const u8* image) {
    memset(journal.kind, 0, sizeof journal.kind);
    std::atomic_thread_fence(std::memory_order_seq_cst);
    journal.file_times[0] = journal.file_times[1] = time;
    memset(journal.newest, 0, sizeof journal.newest);
    memcpy(journal.frames[0], image, CARD_BYTES);
    std::atomic_thread_fence(std::memory_order_seq_cst);
    memcpy(journal.kind, KIND, sizeof KIND);
}

bool card_journal_open(CardJournal& journal, const std::string& card, u8* image) {
    if (!open_memory(journal, card)) return false;
    const i64 time = time_of(card);
    if (!belongs_to(*journal.image, time)) {
        begin(*journal.image, time, image);
        return false;
    }
    bool newer = false;
    for (u32 frame = 0; frame < FRAMES; frame++) {
        const u8* const bytes = journal.image->frames[journal.image->newest[frame] & 1][frame];
        newer |= memcmp(image + frame * FRAME_BYTES, bytes, FRAME_BYTES) != 0;
        memcpy(image + frame * FRAME_BYTES, bytes, FRAME_BYTES);
    }
    return newer;
}

void card_journal_store(CardJournal& journal, u32 frame, const u8* bytes) {
    if (!journal.image) return;
    const u8 place = !(journal.image->newest[frame] & 1);
    memcpy(journal.image->frames[place][frame], bytes, FRAME_BYTES);
    std::atomic_ref(journal.image->newest[frame]).store(place, std::memory_order_release);
}

void card_journal_expect(CardJournal& journal, const std::string& file) {
    if (journal.image) std::atomic_ref(journal.image->file_times[1]).store(time_of(file));
}

void card_journal_confirm(CardJournal& journal, const std::string& file) {
    if (!journal.image) return;
    const i64 time = time_of(file);
    std::atomic_ref(journal.image->file_times[0]).store(time);
    std::atomic_ref(journal.image->file_times[1]).store(time);
}

void card_journal_close(CardJournal& journal, bool needed) {
    if (!journal.image) return;
    if (!needed) shm_unlink(journal.name.c_str());
    munmap(journal.image, sizeof(JournalImage));
    close(journal.lock);
    journal = {};
}
