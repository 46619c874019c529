#pragma once

// From now on messages to the player open a window.
void show_messages_in_windows();
