#pragma once
#include "store/store_error.h"

#include <filesystem>

namespace velmo {

/// Makes the folder and all that is missing above it, each for this user alone. One that exists keeps its
/// mode.
std::expected<void, StoreError::Io> make_private_folder(const std::filesystem::path& folder);

} // namespace velmo
