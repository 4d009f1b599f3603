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

struct StoredNote {
    SharedText text;
    /// What others were told lately, also what was deleted since. Only for programs that don't name letters.
    SharedText told{};
    std::int64_t updated_at = 0; ///< the time of the newest copy that somebody sent
    bool unsent = false;         ///< the text has something that nobody has sent to everybody
    // These aren't stored.
    std::u16string answered{}; ///< the last copy by a program that doesn't name letters
    int answers = 0;           ///< how many such copies were answered since the user wrote something
};
/// Returns an empty note if nobody has written in it yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// How to name the user's next letters. This is only stored while nobody writes: a program that is killed
/// can't know which names it has used, and none may be used twice.
sqlite::Result<void> keep_next_name(sqlite::Connection& db, std::string_view conversation, LetterName next);
sqlite::Result<std::optional<LetterName>> take_next_name(sqlite::Connection& db,
                                                         std::string_view conversation);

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
/// Merges somebody's copy. Returns what that changed in the text.
TextOp take_copy(StoredNote& note, const Envelope& copy);

} // namespace velmo::notes
