#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// Functions about chats that several parts of the messenger share. They run in the caller's write
/// transaction and tell nobody.
namespace velmo::conversations {

/// Creates the chat between two people if it doesn't exist yet. Returns true if it is new.
sqlite::Result<bool> make_direct(sqlite::Connection& db, const AccountId& own, const AccountId& peer);

/// Updates the line in the chat list from the newest message that has a preview.
sqlite::Result<void> update_preview(sqlite::Connection& db, std::string_view conversation);

/// The time under which a message is shown, given the time by its author's clock. A message from the future
/// counts as written now; one that was just written goes below everything in the chat; one that arrives late,
/// as files do, goes above what its author has written since.
sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, const ConversationRow& conversation,
                                             const AccountId& author, std::int64_t written);
/// Counts a message by somebody else that was just stored, and updates the chat's place in the list.
sqlite::Result<void> mark_arrived(sqlite::Connection& db, const MessageRow& message, std::int64_t written);
/// The time for a new message by the user: later than everything in the chat, including by the clocks of its
/// authors.
sqlite::Result<std::int64_t> time_to_write(sqlite::Connection& db, const ConversationRow& conversation,
                                           std::int64_t now);

/// Whether somebody is in a group that the user has joined and not left.
sqlite::Result<bool> shares_group(sqlite::Connection& db, std::string_view account);

/// Adds a line such as "You left". It changes neither the chat's place in the list nor its preview.
sqlite::Result<void> add_system_message(sqlite::Connection& db, std::string_view conversation,
                                        std::string_view text);

/// When a message of that time disappears; nothing: never.
std::optional<std::int64_t> expiry(const ConversationRow& conversation, std::int64_t since);
/// The line that announces a new timer.
std::string timer_line(std::int64_t seconds);

/// The time for a change that the user makes to a chat: its members, timer and so on. Since the newest change
/// counts, it must be later than every change heard of so far. Messages keep their own time, whatever clocks
/// others have. `now` comes from MessengerState::timestamp().
std::int64_t next_time(ConversationRow& conversation, std::int64_t now);
/// Whether to accept a change by somebody else. A change from a clock that is far ahead would override all
/// others.
bool has_credible_time(const Envelope& change);
/// The same check for the time of a change that is stored here: returns 0 if it is far ahead of the clock.
/// Then the user's own clock was wrong when they made the change. Nobody else has accepted it, and it must
/// not override what others change.
std::int64_t credible_time(std::int64_t ts);

/// Removes a chat with everything in it. What is on its way to others still goes out. There may be too many
/// messages to remove at once: the rest and the files' contents go with content::tidy() after the commit.
sqlite::Result<void> remove(sqlite::Connection& db, std::string_view conversation);
/// Removes some messages whose chat is gone. Returns false if there were none.
sqlite::Result<bool> remove_some_left_over(sqlite::Connection& db);
/// Hides the remaining messages of a deleted chat, because a new chat with the same id is about to start.
sqlite::Result<void> set_left_over_aside(sqlite::Connection& db, std::string_view conversation);

} // namespace velmo::conversations
