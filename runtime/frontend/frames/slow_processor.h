// Where no graphics card draws, the picture gets coarser until the processor keeps up with the game.
#pragma once

// Once a frame that is paced; `late` when its time had passed already.
void follow_processor(bool late);

void follow_processor_anew(); // the game has stood still or run at another speed
