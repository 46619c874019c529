// PSX_POST_LOAD_PROBE=1: after each load of a state, 300 frames are watched for games that stop drawing.
// Lines on standard error.
#pragma once

void post_load_probe_arm(); // a state has been loaded
// Once a frame: whether it was hurried, and whether it was shown.
void post_load_probe(bool boosted, bool presented);
