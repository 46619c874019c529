// Light guns: mouse, or a gamepad's sticks, aim at the picture.
#pragma once

#include "base/types.h"

struct Startup;

void configure_light_guns(const Startup& startup);
void connect_light_guns(); // after the controller ports' reset
void light_guns_capture(); // once a frame
