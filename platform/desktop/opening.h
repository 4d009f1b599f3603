#pragma once
#include <filesystem>

class QUrl;

/// Hands things over to the user's other programs.
namespace velmo {

/// Opens a web or mail address in the program that the user has chosen for it. False when nothing was opened:
/// there is no such program, or the address is of another kind. Those could start anything, and links come
/// from other people.
bool open_link(const QUrl& link);

/// Opens a file in the program that the user has chosen for its kind. False when nothing was opened. Some
/// kinds run something: ask first.
bool open_file(const std::filesystem::path& path);

/// Shows a file or folder in the file manager, selected in the folder that holds it. What doesn't exist is
/// replaced by the nearest folder above it.
void show_in_folder(std::filesystem::path path);

} // namespace velmo
