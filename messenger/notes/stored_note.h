#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "core/shared_text.h"
#include "store/sqlite.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {
class MessengerState;
}

/// Shared notes in the account's data. Functions that take a database run in the caller's transaction.
namespace velmo::notes {

/// The longest text that the server accepts, in UTF-16 units. Longer texts from the server are rejected too.
inline constexpr std::size_t longest_on_server = 150'000;
/// Several texts can't make a note longer than this together: otherwise, somebody could send one after the
/// other until they fill the memory.
inline constexpr std::size_t longest_together = 2 * longest_on_server;

struct StoredNote {
    SharedText text{};
    SharedText told{};           ///< what others were told lately, also what was deleted since
    std::int64_t updated_at = 0; ///< the time of the newest copy that somebody sent
    bool unsent = false;         ///< the text has something that nobody has sent to everybody
    /// Whether a copy by a program that doesn't name letters was answered since the user wrote something.
    bool is_answered = false;
};
/// Returns an empty note if nobody has written in it yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// The name of a chat's note on the server, which doesn't reveal the chat. Returns nothing for chats without
/// a note: secret chats, invitations, groups that the user has left, and people who aren't contacts.
sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation);

/// Remembers a text that others know.
void remember(StoredNote& note, const SharedText& text);
/// Fills in a copy of the text for everybody else in the chat, and records that they know it. It is newer
/// than any text it was made from, even if somebody's clock is wrong.
Envelope publish(Envelope copy, StoredNote& note);
/// Queues a copy, replacing an older one that is still waiting.
sqlite::Result<void> queue_copy(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                const Envelope& copy);
/// Merges somebody's copy.
void take_copy(StoredNote& note, const Envelope& copy);

} // namespace velmo::notes
