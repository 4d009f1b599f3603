#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// What several parts of the messenger do with chats. Everything runs in the caller's write transaction and
/// tells nobody.
namespace velmo {

class MessengerState;

namespace conversations {

/// Makes the chat of two people if there is none yet. True when it is new.
sqlite::Result<bool> make_direct(sqlite::Connection& db, const AccountId& own, const AccountId& peer);

/// Writes the line for the chat list anew, from the newest message that has one.
sqlite::Result<void> update_preview(sqlite::Connection& db, std::string_view conversation);

/// The time at which a message is shown that somebody wrote at that time by their own clock. One from the
/// future has come now, what was written just now stands behind everything that is there, and what comes
/// late, as files do, stands above what its author has written since.
sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, const ConversationRow& conversation,
                                             const AccountId& author, std::int64_t written);
/// Counts a message of somebody else that was just stored, and gives it its place in the chat list.
sqlite::Result<void> note_arrival(sqlite::Connection& db, const MessageRow& message, std::int64_t written);
/// The time for a message of the user's: later than what is there, also by the clocks of those who wrote it.
sqlite::Result<std::int64_t> time_to_write(sqlite::Connection& db, const ConversationRow& conversation,
                                           std::int64_t now);

/// Whether somebody is in a group that the user has joined and not left.
sqlite::Result<bool> shares_group(sqlite::Connection& db, std::string_view account);

/// A line such as "You left". It changes neither the chat's place in the list nor its preview.
sqlite::Result<void> add_system_message(sqlite::Connection& db, std::string_view conversation,
                                        std::string_view text);

/// When a message of that time disappears; none for never.
std::optional<std::int64_t> expiry(const ConversationRow& conversation, std::int64_t since);
/// The line that tells of a new timer.
std::string timer_line(std::int64_t seconds);

/// The time for a change of a chat by the user (its members, timer and so on): the newest change counts, so
/// it is later than every one that was heard of. Messages keep their own time, whatever clocks others have.
std::int64_t next_time(MessengerState& state, ConversationRow& conversation);
/// Whether a change by somebody else is to be heard. One from a clock far ahead would outdo all others.
bool has_credible_time(const Envelope& change);
/// The same for the time of a change that was stored here: 0 when it is that far ahead. The user's own clock
/// was wrong when they made it, nobody else has taken it, and it mustn't outdo what others change.
std::int64_t credible_time(std::int64_t ts);

/// Removes a chat with everything in it. What is on its way to others still goes out. Its files' contents go
/// with content::tidy() after the commit.
sqlite::Result<void> remove(sqlite::Connection& db, std::string_view conversation);

} // namespace conversations
} // namespace velmo
