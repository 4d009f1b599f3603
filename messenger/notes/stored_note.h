#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/notes/merge.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {
class MessengerState;
}

/// Shared notes as the account's data keeps them. Everything with a database runs in the caller's
/// transaction.
namespace velmo::notes {

struct StoredNote {
    std::u16string text;
    Version known;               ///< to others
    std::string common;          ///< the newest text that somebody sent to everybody
    std::int64_t updated_at = 0; ///< when
    bool unsent = false;         ///< the text is another one, and others have to hear of it

    bool operator==(const StoredNote&) const = default;
};
/// Returns an empty note if nobody has written in it yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// The name of a chat's note on the server, which doesn't reveal the chat. Returns nothing for chats without
/// a note: secret chats, invitations, groups that the user has left, and people who aren't contacts.
sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation);

/// Fills in a copy of the text for everybody else in the chat, who know it then. It is newer than whatever it
/// was made of, also when somebody's clock is wrong. Takes long for a long text.
Envelope publish(Envelope copy, StoredNote& note);
/// For somebody who has just opened the note, and gets its text from the server: tells them what was deleted.
/// Otherwise their own text would bring it back.
Envelope copy_for_newcomer(Envelope copy, const StoredNote& note);
/// Whether a copy still waits for somebody.
sqlite::Result<bool> awaits_copy(sqlite::Connection& db, std::string_view conversation,
                                 const AccountId& recipient);
/// Queues a copy, in place of an older one that still waits.
sqlite::Result<void> queue_copy(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                const Envelope& copy);

/// The note once somebody's copy is in it.
StoredNote with_copy(const StoredNote& note, const Envelope& copy);

} // namespace velmo::notes
