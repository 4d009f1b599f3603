#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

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
    /// Others who were in the chat already when the text was last sent to everybody. Only read.
    std::vector<AccountId> readers{};
};
/// Returns an empty note if nobody has written in it yet.
sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note);

/// The name of a chat's note on the server, which doesn't reveal the chat. Returns nothing for chats without
/// a note: secret chats, invitations, groups that the user has left, and people who aren't contacts.
sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation);

/// Stores the text as a new version, and queues it for everybody else in the chat in place of an older one
/// that still waits. It is newer than whatever it was made of, also when somebody's clock is wrong.
sqlite::Result<void> publish(MessengerState& state, sqlite::Connection& db, std::string_view conversation,
                             StoredNote note);
/// Keeps a text that others have as well: what they send may be made of it. Writer: who sent it, if it wasn't
/// the user.
sqlite::Result<void> remember(sqlite::Connection& db, std::string_view conversation, std::string_view text,
                              std::string_view writer = {});
/// Forgets those that nothing can come of any more.
sqlite::Result<void> forget_versions(sqlite::Connection& db, std::int64_t before);
/// The text that a copy was made of, or the last one of its writer. None if it isn't known here.
sqlite::Result<std::optional<std::string>> origin(sqlite::Connection& db, const Envelope& copy,
                                                  const AccountId& writer);
/// What the user wrote before velmo was killed.
void send_unsent(MessengerState& state);
/// Whether the sender of this copy had just this text when they wrote it.
bool is_made_of(const Envelope& copy, std::string_view text);

} // namespace velmo::notes
