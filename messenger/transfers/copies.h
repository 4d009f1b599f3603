#pragma once
#include "messenger/transfers/content.h"

/// Copies of a content in the user's folders: whole or not at all.
namespace velmo::copies {

/// Puts a copy into a folder, and makes that if it is missing. The copy gets the first name that is free:
/// "photo.jpg", "photo 1.jpg", ... Each name is noted before the file appears there.
awaitable<Result<std::filesystem::path>>
put_into(std::shared_ptr<MessengerState> state, content::Source source, std::filesystem::path folder,
         std::string name, std::function<Result<>(const std::filesystem::path&)> note = {});

/// Puts a copy in the place of whatever is there.
awaitable<Result<>> put_at(std::shared_ptr<MessengerState> state, content::Source source,
                           std::filesystem::path target);

} // namespace velmo::copies
