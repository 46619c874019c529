// Every generated source file gets its own copy of the support routines.
#pragma once

#if defined(__GNUC__) || defined(__clang__)
#define LIKELY(condition) __builtin_expect(!!(condition), 1)
#define UNLIKELY(condition) __builtin_expect(!!(condition), 0)
#define SUPPORT_ROUTINE static inline __attribute__((unused))
#else
#define LIKELY(condition) (condition)
#define UNLIKELY(condition) (condition)
#define SUPPORT_ROUTINE static inline
#endif
