// How a frame is heard: played, rendered but silent while loading is hurried, or not at all in a movie that
// is being skipped. Fades keep the changes from clicking.
#pragma once

void feed_audio(bool boosted, bool movie_skipped); // once a frame
