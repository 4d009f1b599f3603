#pragma once
#include "messenger/engine/async.h"
#include "messenger/files.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/content.h"

#include <memory>
#include <string>

/// Sends the user's files. A file appears in its chat immediately as one that is being sent, and its content
/// is copied into the account's data. Small content is then included in the message; otherwise a copy is left
/// on the server if somebody is offline, or the others fetch it from here. Only then is its message queued.
namespace velmo {

class MessengerState;

namespace sending {

/// Stores the message of a file with the time when the user sent it. Everything else happens in the
/// background.
awaitable<Result<std::string>> send(std::shared_ptr<MessengerState> state, std::string conversation,
                                    OutgoingFile file, std::int64_t ts);

/// Does the same with the content of an existing file, in a message that names its original author.
awaitable<Result<std::string>> forward(std::shared_ptr<MessengerState> state, std::string conversation,
                                       FileRow file, Draft message, std::string author, std::int64_t ts);

/// Continues with files that were waiting for the server or were interrupted.
void go_on(MessengerState& state);
/// Continues to read the files that an earlier run left in the middle. Those that aren't where they were, or
/// have changed, are lost; their messages say so.
void go_on_reading(MessengerState& state);

} // namespace sending
} // namespace velmo
