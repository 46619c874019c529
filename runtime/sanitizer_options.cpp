// Leaks are not looked for: the search reads every trace ring at each program's end, which takes longer
// than most tests.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }
