#pragma once
#include "app/script/step.h"

#include <string>
#include <vector>

namespace velmo {

/// Runs a list of steps in the main window one after the other, and prints to standard error which of them
/// failed. README.md in this folder lists them. Ends with the window.
class Script {
public:
    /// Pauses for `rest` after most steps.
    Script(MainWindow& window, std::vector<std::string> steps,
           std::chrono::milliseconds rest = std::chrono::milliseconds(350));

    /// Call this once the account is open or locked.
    void start() { m_run.start(); }
    bool is_done() const { return m_run.is_done(); }

private:
    Routine<> run();
    Routine<> run_step(std::string line);
    Routine<StepResult> run(const Step* step, std::string argument);

    Actor m_actor;
    std::vector<std::string> m_steps;
    std::chrono::milliseconds m_rest;
    Routine<> m_run;
};

} // namespace velmo
