/*
 * A constructor starts a timer of processor time before main, its signal handler stores where the
 * program was interrupted once the race has begun, and write_samples saves the buffer at exit.
 */
#include "race_profile.h"

#include "base/host_services.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sys/time.h>
#include <ucontext.h>

extern "C" const char __executable_start;

static u64 samples[1 << 20];
static volatile u32 sample_count;

static void take_sample(int, siginfo_t*, void* context) {
    // The buffer lasts for about 1048 s of processor time; later samples are dropped.
    if (frame_number < FIRST_RACE_FRAME || sample_count >= sizeof samples / sizeof *samples) return;
    const u64 pc = (u64)((ucontext_t*)context)->uc_mcontext.gregs[REG_RIP];
    // Makes the address independent of where the program was loaded.
    samples[sample_count] = pc - (u64)&__executable_start;
    sample_count = sample_count + 1;
}

static void write_samples() {
    // No signal may add samples during the write.
    const itimerval off{};
    setitimer(ITIMER_PROF, &off, nullptr);
    FILE* file = fopen(PROFILE_FILE, "wb");
    if (!file) return;
    fwrite(samples, sizeof *samples, sample_count, file);
    fclose(file);
}

__attribute__((constructor)) static void start_sampling() {
    struct sigaction action {};
    action.sa_sigaction = take_sample;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    sigaction(SIGPROF, &action, nullptr);
    const itimerval every{{0, 1000}, {0, 1000}};
    setitimer(ITIMER_PROF, &every, nullptr);
    atexit(write_samples);
}
