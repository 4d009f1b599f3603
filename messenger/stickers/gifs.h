#pragma once
#include "core/bytes.h"
#include "messenger/error.h"
#include "store/sqlite.h"

#include <optional>
#include <string_view>

/// The pictures that the user keeps to send again, the latest first.
namespace velmo {

class MessengerState;

namespace gifs {

inline constexpr std::size_t largest = 32 << 20;

/// Saves a picture, or brings it to the front. False for what isn't one, or is too large.
sqlite::Result<bool> save(sqlite::Connection& db, const Bytes& picture);
/// It was sent; one that was removed meanwhile stays away.
sqlite::Result<void> bring_to_front(sqlite::Connection& db, std::string_view sha);
sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha);

/// All that are there now. The list is empty at once; their pictures stay until somebody tidies.
Result<> remove_all(MessengerState& state);
/// Deletes one of those pictures. False when there is none.
Result<bool> tidy_some(MessengerState& state);

/// Up to this time they were removed.
sqlite::Result<std::int64_t> removed_until(sqlite::Connection& db);

} // namespace gifs
} // namespace velmo
