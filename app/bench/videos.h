#pragma once

namespace velmo::bench {

/// Measures how many pictures of a call the window shows and what that costs, with OpenGL and with Qt's
/// software renderer, each in a separate process.
void run_with_videos();

/// What that process does.
int measure_videos(int count, char** arguments);

} // namespace velmo::bench
