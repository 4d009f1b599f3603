#pragma once

/// A disk that fails, or a program that dies, at a chosen step. Replaces the system calls that change files
/// in the program that it is linked into, so that every library there meets the fault.
namespace velmo::disk_faults {

enum class Fault {
    Error, ///< the step fails with the given errno, and so do all after it until clear()
    Once,  ///< only that step fails
    Death, ///< the process is killed just before the step
};

/// The step counts from 0.
void arrange(Fault fault, int step, int number = 0);

/// Ends the fault and tells whether it was reached.
bool clear();

} // namespace velmo::disk_faults
