// Starts the launcher anew, as after an update that has replaced its file.
#pragma once

namespace cvf {

// First of all in main: later the running program's file may have another name, or none.
void RememberLauncher(int count, char** words);

// With the same arguments. True when it was started; ending this one is the caller's business.
bool RestartSelf();

} // namespace cvf
