#pragma once
#include "core/identity.h"
#include "messenger/records/files.h"

#include <optional>
#include <string>

/// Received files on their way here: from the server when it has a copy, else straight from somebody who has
/// the file. What breaks off goes on later with the blocks that are missing.
namespace velmo {

class MessengerState;

namespace fetching {

/// Fetches a file if it can be had now, in the background. Nothing happens when it is here or on its way.
void begin(MessengerState& state, const std::string& file);

/// Whether a file that has just come in a message is fetched without a click.
sqlite::Result<bool> is_wanted_at_once(sqlite::Connection& db, const FileRow& file, const AccountId& sender);

/// Begins with everything that waits: the session is up, or this person has come online.
void go_on(MessengerState& state, const std::optional<AccountId>& account = {});

/// Somebody says that they have a file.
void take_offer(MessengerState& state, const std::string& file, const AccountId& holder);

} // namespace fetching
} // namespace velmo
