#pragma once

namespace velmo::bench {

/// Measures how many pictures of a call the window shows, and what that takes: drawn by OpenGL and by Qt's
/// own software. Each in a process of its own.
void run_with_videos();

/// What that process does.
int measure_videos(int count, char** arguments);

} // namespace velmo::bench
