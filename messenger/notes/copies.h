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

/// Copies of notes that others sent. They wait in the account's data until they are in the text.
namespace velmo::notes {

/// In place of an older one of the same writer, who says in the newer one what the older one said.
sqlite::Result<void> keep_copy(sqlite::Connection& db, std::string_view conversation, std::string_view writer,
                               const Envelope& copy);
struct WaitingCopy {
    std::int64_t id;
    Envelope envelope;
};
sqlite::Result<std::vector<WaitingCopy>> waiting_copies(sqlite::Connection& db,
                                                        std::string_view conversation);
sqlite::Result<void> forget_copies(sqlite::Connection& db, const std::vector<std::int64_t>& ids);

/// Merges the copies that wait, whether the note is open or not. Whoever sent them hears of what they lack.
void take_copies_soon(MessengerState& state, std::string conversation);
/// The server takes messages again: others get what the user wrote offline, or before velmo was killed.
void go_on(MessengerState& state);

} // namespace velmo::notes
