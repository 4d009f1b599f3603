#pragma once
#include <filesystem>

class QUrl;

/// Opens things in the user's other programs.
namespace velmo {

/// Opens a web or mail address in the user's preferred program. Returns false if nothing was opened: there is
/// no such program, or the address is of another type. Links come from other people, and other types could
/// start anything.
bool open_link(const QUrl& link);

/// Opens a file in the user's preferred program for its type. Returns false if nothing was opened. Some types
/// are executable, so ask the user first.
bool open_file(const std::filesystem::path& path);

/// Shows a file or folder in the file manager, selected in its folder. If it doesn't exist, shows the nearest
/// existing parent folder.
void show_in_folder(std::filesystem::path path);

} // namespace velmo
