#pragma once

/// Makes the disk fail, or the program die, at a chosen step. Replaces the system calls that change files, so
/// that every library in the test program is affected.
namespace velmo::disk_faults {

enum class Fault {
    Error, ///< this step and all later ones fail with the given errno, until clear()
    Once,  ///< only this step fails
    Death, ///< the process is killed just before the step
};

/// Steps are counted from 0.
void arrange(Fault fault, int step, int number = 0);

/// Removes the fault and returns whether it was reached.
bool clear();

} // namespace velmo::disk_faults
