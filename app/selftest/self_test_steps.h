#pragma once
#include <string>
#include <vector>

namespace velmo {

class SelfTest;

/// Runs the steps of a script as far as the self-test has them: `wait-done:MS` waits for the report, for a
/// minute without a number, `wait:MS` lets time pass, and `quit` ends the program.
void run_self_test_steps(SelfTest& test, std::vector<std::string> steps);

} // namespace velmo
