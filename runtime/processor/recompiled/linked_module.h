// Tells the runtime before main runs that the program holds recompiled code.
#pragma once

__attribute__((constructor)) static void note_linked_module(void) { generated_code_linked = 1; }
