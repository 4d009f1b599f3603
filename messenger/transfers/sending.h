#pragma once
#include "messenger/engine/async.h"
#include "messenger/files.h"
#include "messenger/records/files.h"
#include "messenger/transfers/content.h"

#include <memory>
#include <string>

/// Own files on their way out. A file stands in its chat from the first moment, as one that is being sent.
/// Its content is read into the account's data. Then it goes inside its message if it is small, waits on the
/// server if somebody is offline, or stays here for others to fetch. Only then is its message queued.
namespace velmo {

class MessengerState;

namespace sending {

/// Stores the message of a file, with the time at which the user sent it. Everything else follows in the
/// background.
awaitable<Result<std::string>> send(std::shared_ptr<MessengerState> state, std::string conversation,
                                    OutgoingFile file, std::int64_t ts);

/// The same with the content of a file that is here, as a message that names its first author.
awaitable<Result<std::string>> forward(std::shared_ptr<MessengerState> state, std::string conversation,
                                       FileRow file, Draft message, std::string author, std::int64_t ts);

/// Goes on with the files that waited for the server, or that an interruption left.
void go_on(MessengerState& state);
/// Files whose reading-in ended with an earlier run are lost: nobody knows where they were.
void give_up_lost(MessengerState& state);

} // namespace sending
} // namespace velmo
