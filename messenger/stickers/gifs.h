#pragma once
#include "core/bytes.h"
#include "messenger/error.h"
#include "store/sqlite.h"

#include <optional>
#include <string_view>

/// Pictures that the user saved in order to send them again, with the latest first.
namespace velmo {

class MessengerState;

namespace gifs {

inline constexpr std::size_t largest = 32 << 20;

/// Saves a picture or, if it is already saved, moves it to the front. Returns false if it isn't a picture or
/// is too large.
sqlite::Result<bool> save(sqlite::Connection& db, const Bytes& picture);
/// Moves a picture to the front because it was sent. If it has been removed in the meantime, it stays
/// removed.
sqlite::Result<void> bring_to_front(sqlite::Connection& db, std::string_view sha);
sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha);

/// Removes all current ones. The list is empty immediately; the pictures themselves are deleted by
/// tidy_some().
Result<> remove_all(MessengerState& state);
/// Deletes one of the removed pictures. Returns false if there are none.
Result<bool> tidy_some(MessengerState& state);

/// Pictures saved up to this time have been removed.
sqlite::Result<std::int64_t> removed_until(sqlite::Connection& db);

} // namespace gifs
} // namespace velmo
