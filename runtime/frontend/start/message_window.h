#pragma once

// From now on messages to the player open a window.
void show_messages_in_windows();
bool show_message_of_parent(int argc, char** argv); // for main: true when this process was only made for that
