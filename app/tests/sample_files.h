#pragma once
#include "store/rows.h"

#include <QSize>

namespace velmo {

/// A photo of a sunset, as a JPEG.
Bytes sample_photo(QSize size);

/// The row of a file that belongs to a message. A picture comes with a small one.
FileRow sample_file(const std::string& message, const std::string& name, FileState state);

} // namespace velmo
