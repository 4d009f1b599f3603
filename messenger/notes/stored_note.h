#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>

namespace velmo {
class MessengerState;
}

/// Shared notes as the account's data keeps them. Everything runs in the caller's transaction.
namespace velmo::notes {

struct StoredNote {
    std::string text;
    std::string common; ///< the last text that others had as well; what differs from it is the user's own
    std::int64_t updated_at = 0;
    bool unsent = false; ///< the user wrote in it, and others were sent no copy since
};
/// Empty for a chat whose note nobody has written yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// The name of a chat's note on the server, by which it can't tell the chat. None for chats without one:
/// secret ones, invitations, groups that the user has left, and people who are no contacts.
sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation);

/// Queues the whole text for everybody else in the chat, in place of an older copy that still waits. Whoever
/// still has the text of others that it was made of takes this one as it is.
sqlite::Result<void> queue_copy(MessengerState& state, sqlite::Connection& db,
                                const std::string& conversation, const StoredNote& note);
/// The same for one of them.
sqlite::Result<void> queue_copy_for(MessengerState& state, sqlite::Connection& db, const AccountId& recipient,
                                    const std::string& conversation, const StoredNote& note);
/// What the user wrote before velmo was killed.
void send_unsent(MessengerState& state);
/// Whether the sender of this copy had just this text when they wrote it.
bool is_made_of(const Envelope& copy, std::string_view text);

} // namespace velmo::notes
