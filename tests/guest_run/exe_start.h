// Starts a PS-X EXE in place of the boot disc: when the BIOS enters its shell, the program is put into memory
// and the BIOS's own Exec call runs it.
#pragma once

void exe_start_arm(
    const char* path); // after a BIOS has been activated; ends the program when the file is no PS-X EXE
