/* What the files that stay in the ROM share. */
#ifndef ROM_H
#define ROM_H

#include "kernel.h"

void complete_name(char* target, const char* name, int bytes);
int Krom2Offset(u32 shift_jis);
void install_call_tables(void);
void install_vectors(void);
void warm_boot(void) __attribute__((noreturn));

#endif
