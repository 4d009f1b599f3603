#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/notes/versions.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {
class MessengerState;
}

/// Shared notes in the account's data. Functions that take a database run in the caller's transaction.
namespace velmo::notes {

struct StoredNote {
    std::u16string text;
    Version known;               ///< to others
    std::string common;          ///< the newest text that somebody sent to everybody
    std::int64_t updated_at = 0; ///< when
    bool unsent = false;         ///< the text has changed, and others must still be told

    bool operator==(const StoredNote&) const = default;
};
/// Returns an empty note if nobody has written in it yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// The name of a chat's note on the server, which doesn't reveal the chat. Returns nothing for chats without
/// a note: secret chats, invitations, groups that the user has left, and people who aren't contacts.
sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation);

/// Fills in a copy of the text for everybody else in the chat, and records that they know it. It is newer
/// than any text it was made from, even if somebody's clock is wrong. Takes a while for a long text.
Envelope publish(Envelope copy, StoredNote& note);
/// Makes a copy for somebody who has just opened the note. They have the text from the server, and the copy
/// tells them what was deleted. Otherwise, their own text would bring it back.
Envelope copy_for_newcomer(Envelope copy, const StoredNote& note);
/// Whether a copy is still waiting to be sent to somebody.
sqlite::Result<bool> awaits_copy(sqlite::Connection& db, std::string_view conversation,
                                 const AccountId& recipient);
/// Queues a copy, replacing an older one that is still waiting.
sqlite::Result<void> queue_copy(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                const Envelope& copy);

/// Call this after each lesson, because a note may stay open for weeks. Once too many deletions are
/// remembered, it forgets those that are older than the last time this happened, unless the text that
/// everybody was last sent still has the words.
void forget_oldest(Lesson& lesson, std::string_view common);

/// The note after merging somebody's copy.
StoredNote with_copy(const StoredNote& note, const Envelope& copy);

} // namespace velmo::notes
