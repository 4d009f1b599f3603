#pragma once
#include "app/script/step.h"

#include <string>
#include <vector>

namespace velmo {

/// Runs a list of steps in the main window, one after the other, and says on standard error which of them
/// failed. README.md in this folder lists them. It ends with the window.
class Script {
public:
    Script(QQuickWindow& window, Shell& shell, std::vector<std::string> steps);

    /// Once the account is open.
    void start() { m_run.start(); }

private:
    Routine<> run();
    Routine<> run_step(std::string line);

    Actor m_actor;
    std::vector<std::string> m_steps;
    Routine<> m_run;
};

} // namespace velmo
