#pragma once
#include <string>
#include <vector>

class QQuickWindow;

namespace velmo {

/// Runs the script steps that work without an account: waiting, taking snapshots and quitting.
void run_timed_steps(QQuickWindow& window, std::vector<std::string> steps);

} // namespace velmo
