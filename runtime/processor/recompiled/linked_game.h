// Makes the compiled game known before main runs.
#pragma once

__attribute__((constructor)) static void note_linked_game(void) {
    game_module = &this_module;
    generated_code_linked = 1;
}
