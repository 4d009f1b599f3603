#pragma once
#include "core/identity.h"
#include "messenger/records/file_rows.h"

#include <optional>
#include <string>

/// Fetches received files: from the server if it has a copy, otherwise directly from somebody who has the
/// file. An interrupted transfer continues later with the missing blocks.
namespace velmo {

class MessengerState;

namespace fetching {

/// Fetches a file in the background if it is currently available. Does nothing if it is here or already being
/// fetched.
void begin(MessengerState& state, const std::string& file);

/// Whether a file that has just arrived in a message should be fetched automatically.
sqlite::Result<bool> is_wanted_at_once(sqlite::Connection& db, const FileRow& file, const AccountId& sender);

/// Tells the sender of a file, once they are online, that it has arrived. `sent_as` is the id that they know.
sqlite::Result<void> queue_receipt(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                                   const std::string& sent_as);

/// Starts fetching everything that is waiting, because the session is up or this person has come online.
void go_on(MessengerState& state, const std::optional<AccountId>& account = {});

/// Somebody says that they have a file.
void take_offer(MessengerState& state, const std::string& file, const AccountId& holder);

} // namespace fetching
} // namespace velmo
