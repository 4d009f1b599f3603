#pragma once
#include <string>
#include <vector>

class QQuickWindow;

namespace velmo {

/// Runs the steps of a script as far as a window without an account can: it waits, takes pictures and quits.
void run_timed_steps(QQuickWindow& window, std::vector<std::string> steps);

} // namespace velmo
