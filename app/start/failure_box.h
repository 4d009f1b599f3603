#pragma once
#include <QString>

#include <span>
#include <string>
#include <vector>

/// The box that tells the user why velmo ended. A failing program can't show it, so it starts a second one
/// just for that.
namespace velmo {

/// The command that shows the box. Its last argument, what went wrong, has to be added.
std::vector<std::string> failure_box_command(const std::string& data_folder);

/// Whether this program was started to show the box. `arguments` doesn't include the program's name.
bool is_failure_box(std::span<const std::string> arguments);

/// Shows the box until the user closes it. Returns the program's exit status.
int run_failure_box(int argc, char** argv);

/// The text in the box.
QString failure_text(const QString& data_folder, const QString& reason);

} // namespace velmo
