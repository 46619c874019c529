// The end of a run: exit report (psx_last_run_report.json), one freeze dump, exit status. Signals and the
// normal end lead here too.
#pragma once

#include "base/types.h"
#include <signal.h>

C_LINKAGE_BEGIN

extern const char* exit_origin;
// Set by the signals below. Start-up and the frame pump look at it and end the program from a point
// where nothing is half written; exit_deadline.h ends it when none of them does.
extern volatile sig_atomic_t exit_requested;

void write_last_run_report(const char* reason);
void set_exit_origin(const char* origin);

void install_crash_handlers(void); // and whatever else makes an end leave its reports
void on_crash_signal(int signal);
void on_exit_signal(int signal);
void on_atexit_report(void);

int report_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
void report_ram_peek(const char* name, u32 address, u32 length, int leading_comma);
// The target of the J or JAL before the return address, 0 when there is none.
u32 report_jal_target(u32 return_address);

C_LINKAGE_END

#ifdef __cplusplus
inline constexpr int exit_signals[] = {SIGINT, SIGTERM, SIGUSR1, SIGHUP}; // the last: the terminal was closed
#endif
