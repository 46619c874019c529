// Every generated source file gets its own copy of the support routines.
#pragma once

#if defined(__GNUC__) || defined(__clang__)
#define LIKELY(condition) __builtin_expect(!!(condition), 1)
#define UNLIKELY(condition) __builtin_expect(!!(condition), 0)
#define SUPPORT_ROUTINE static inline __attribute__((unused))
#define INLINED                                                                                              \
    static inline __attribute__((always_inline, unused)) // a few instructions on the hottest paths
#else
#define LIKELY(condition) (condition)
#define UNLIKELY(condition) (condition)
#define SUPPORT_ROUTINE static inline
#define INLINED static inline
#endif

// What stands for a whole instruction. Generated code has so many that it calls them.
#ifdef CALLED_FORMS
#define FORM_ROUTINE static __attribute__((noinline, unused))
#else
#define FORM_ROUTINE SUPPORT_ROUTINE
#endif
