#pragma once
#include <QString>

namespace velmo {

/// As core/file_names.h has it.
QString shown_file_name(const QString& name);

/// The icon for a file. The media type may be empty.
QString icon_of_file(const QString& name, const QString& mime = {});

/// Whether the file is a picture, judging by its name.
bool is_named_as_picture(const QString& name);

/// Whether opening a file of this name would execute it or let it change the system.
bool is_program(const QString& name);

} // namespace velmo
