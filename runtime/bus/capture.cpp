#include "bus/capture.h"

const BusListener* bus_listener;
i32 datashard_recording;
DatashardPoison datashard_poison;
