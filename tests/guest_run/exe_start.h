// Starts a PS-X EXE in place of the boot disc: when the BIOS enters its shell, the program is put into memory
// and the BIOS's own Exec call runs it.
#pragma once

// After a BIOS has been activated; ends the program when the file is no PS-X EXE.
void exe_start_arm(const char* path);

// Lets the compiled game, if one is linked in, run for the program that the disc starts.
void disc_start_arm(const char* path);
