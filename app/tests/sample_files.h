#pragma once
#include "store/rows.h"

#include <QSize>

namespace velmo {

/// A photo of a sunset, as a JPEG.
Bytes sample_photo(QSize size);

/// The database row of a file that belongs to a message. Pictures come with a thumbnail.
FileRow sample_file(const std::string& message, const std::string& name, FileState state);

} // namespace velmo
