#pragma once
#include <QString>

namespace velmo {

/// As core/file_names.h has it.
QString shown_file_name(const QString& name);

/// The icon that stands for a file. The media type may be empty.
QString icon_of_file(const QString& name, const QString& mime = {});

/// Whether the file holds a picture, by its name.
bool is_named_as_picture(const QString& name);

/// Whether opening a file of that name would run it, or let it change the system.
bool is_program(const QString& name);

} // namespace velmo
