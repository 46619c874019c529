// While the game loads from its disc, frames may run faster than the console's, as a mod asks. On the
// way from power-on to the game there is nothing to wait for either, unless the player wants to see
// the start-up picture.
#pragma once

bool load_boost_step(); // once a frame: whether this one is hurried
