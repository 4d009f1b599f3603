#pragma once
#include "core/envelope.h"
#include "store/sqlite.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {
class MessengerState;
}

/// Copies of notes that others have sent. They are stored in the account's data until they have been merged
/// into the text.
namespace velmo::notes {

/// Stores a copy, replacing an older one by the same writer: the newer one includes everything that the older
/// one said.
sqlite::Result<void> keep_copy(sqlite::Connection& db, std::string_view conversation, std::string_view writer,
                               const Envelope& copy);
struct WaitingCopy {
    std::int64_t id;
    Envelope envelope;
};
sqlite::Result<std::vector<WaitingCopy>> waiting_copies(sqlite::Connection& db,
                                                        std::string_view conversation);
sqlite::Result<void> forget_copies(sqlite::Connection& db, const std::vector<std::int64_t>& ids);

/// Merges the waiting copies, whether or not the note is open.
void take_copies_soon(MessengerState& state, std::string conversation);
/// Call this when the server accepts messages again. Sends others what the user wrote offline, or before
/// velmo was killed.
void go_on(MessengerState& state);

} // namespace velmo::notes
