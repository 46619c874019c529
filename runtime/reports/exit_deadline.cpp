// A thread that sleeps until a signal's handler wakes it.
#include "reports/exit_deadline.h"

#include "reports/fatal_stop.h"

#include <cerrno>
#include <csignal>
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

static void end_in_time() {
    while (sem_wait(&asked) != 0 && errno == EINTR) {
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    end_process_after(SAVING_SECONDS);
    const int status = save_before_exit ? save_before_exit() : 0;
    on_atexit_report();
    _exit(status);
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
