#pragma once
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// What several parts of the messenger do with chats. Everything runs in the caller's write transaction and
/// tells nobody.
namespace velmo::conversations {

/// Makes the chat of two people if there is none yet. True when it is new.
sqlite::Result<bool> make_direct(sqlite::Connection& db, const AccountId& own, const AccountId& peer);

/// Writes the line for the chat list anew, from the newest message that has one.
sqlite::Result<void> update_preview(sqlite::Connection& db, std::string_view conversation);

/// The time of the newest text, file or poll: a message that arrives late must not take over the preview.
sqlite::Result<std::optional<std::int64_t>> last_message_ts(sqlite::Connection& db,
                                                            std::string_view conversation);

/// A line such as "You left". It changes neither the chat's place in the list nor its preview.
sqlite::Result<void> add_system_message(sqlite::Connection& db, std::string_view conversation,
                                        std::string_view text);

/// Removes a chat with everything in it. What is on its way to others still goes out.
sqlite::Result<void> remove(sqlite::Connection& db, std::string_view conversation);

} // namespace velmo::conversations
