#pragma once
#include <QString>

#include <span>
#include <string>
#include <vector>

/// The box that tells the user why velmo is gone. A program that fails can't show it: it starts a second one,
/// which does nothing else.
namespace velmo {

/// The command that shows the box, but for its last argument: what went wrong.
std::vector<std::string> failure_box_command(const std::string& data_folder);

/// Whether this program was started for the box, by its arguments without the name.
bool is_failure_box(std::span<const std::string> arguments);

/// Shows it until the user has read it. Gives the program's exit status.
int run_failure_box(int argc, char** argv);

/// What the box says.
QString failure_text(const QString& data_folder, const QString& reason);

} // namespace velmo
