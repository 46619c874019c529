// Whoever ends the program by a signal doesn't wait: the program leaves from its next safe point, and when
// that doesn't come soon (a guest that draws for hours, an open message box, a start-up step that takes
// long), a thread saves what is unsaved, writes the report and ends the process.
#pragma once

// Saves what the program's end has to save, and gives its exit status. Null until there is something to save;
// it may run while the machine does.
extern int (*save_before_exit)();

void exit_deadline_arm();   // once, at start
void exit_deadline_begin(); // for signal handlers

// Ends the process by SIGALRM when it is still there by then: a disk that doesn't answer must not keep it.
void end_process_after(unsigned seconds);

// With all that an exit saves and reports, but waiting for no thread of a library.
[[noreturn]] void end_process_at_once();
