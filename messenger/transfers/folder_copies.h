#pragma once
#include "messenger/transfers/content.h"

/// Writes copies of a content to the user's folders, completely or not at all.
namespace velmo::copies {

/// Saves a copy in a folder, which is created if necessary. The copy gets the first unused name: "photo.jpg",
/// "photo 1.jpg", ... Each name is noted before the file appears there.
awaitable<Result<std::filesystem::path>>
put_into(std::shared_ptr<MessengerState> state, content::Source source, std::filesystem::path folder,
         std::string name, std::function<Result<>(const std::filesystem::path&)> note = {});

/// Saves a copy at this path, replacing whatever is there.
awaitable<Result<>> put_at(std::shared_ptr<MessengerState> state, content::Source source,
                           std::filesystem::path target);

} // namespace velmo::copies
