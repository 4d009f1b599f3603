#pragma once
#include "core/records.h"

namespace velmo {

/// How a notification describes a file message, such as "📷 Photo · caption".
std::string notification_preview(const std::optional<FileRef>& file,
                                 const std::optional<std::string>& caption);

} // namespace velmo
