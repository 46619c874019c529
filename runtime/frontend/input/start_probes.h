// Two diagnostics of the Start button on its way into the game, on standard error:
//   PSX_START_BISECT=1     each sample at every stage, from the device to the controller port
//   PSX_START_CONSUMER=1   what the game can see: a line for each frame or change
#pragma once

#include "base/types.h"

void start_bisect_log(bool host, bool captured, bool port);
void start_consumer_log(u32 slot, u16 buttons); // active low
