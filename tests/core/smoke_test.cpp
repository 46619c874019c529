#include "support/bare_machine.h"
#include <gtest/gtest.h>
TEST(Smoke, Links) { bare_machine_power_on(); }
