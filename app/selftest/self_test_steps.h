#pragma once
#include <string>
#include <vector>

namespace velmo {

class SelfTest;

/// Runs the script steps that the self-test supports: `wait-done:MS` waits for the report, one minute by
/// default, `wait:MS` lets time pass, and `quit` ends the program.
void run_self_test_steps(SelfTest& test, std::vector<std::string> steps);

} // namespace velmo
