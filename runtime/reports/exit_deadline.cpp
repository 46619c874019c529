// A thread that sleeps until a signal's handler wakes it. The kernel gives signals to the machine's thread;
// while that waits for a disk that doesn't answer, no handler runs, and this thread takes them itself.
#include "reports/exit_deadline.h"

#include "reports/fatal_stop.h"

#include <csignal>
#include <ctime>
#include <thread>

#include <semaphore.h>
#include <unistd.h>

int (*save_before_exit)();

enum { SAVING_SECONDS = 2 };

static sem_t asked;

void end_process_after(unsigned seconds) {
    signal(SIGALRM, SIG_DFL);
    sigset_t alarm_signal;
    sigemptyset(&alarm_signal);
    sigaddset(&alarm_signal, SIGALRM);
    pthread_sigmask(SIG_UNBLOCK, &alarm_signal, nullptr);
    alarm(seconds);
}

void end_process_at_once() {
    const int status = save_before_exit ? save_before_exit() : 0;
    on_atexit_report();
    _exit(status);
}

static void take_waiting_signals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : exit_signals) sigaddset(&signals, signal);
    const timespec at_once = {};
    if (const int signal = sigtimedwait(&signals, nullptr, &at_once); signal > 0) on_exit_signal(signal);
}

static bool is_asked_within(long nanoseconds) {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_nsec += nanoseconds;
    end.tv_sec += end.tv_nsec / 1000000000;
    end.tv_nsec %= 1000000000;
    return sem_clockwait(&asked, CLOCK_MONOTONIC, &end) == 0;
}

static void end_in_time() {
    while (!is_asked_within(250000000)) take_waiting_signals();
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    end_process_after(SAVING_SECONDS);
    end_process_at_once();
}

void exit_deadline_arm() {
    sem_init(&asked, 0, 0);
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, &before); // signals go to the machine's thread
    std::thread(end_in_time).detach();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void exit_deadline_begin() { sem_post(&asked); }
