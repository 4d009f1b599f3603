#pragma once
#include "core/records.h"
#include "messenger/engine/async.h"
#include "messenger/records/file_rows.h"

#include <expected>
#include <memory>
#include <string>

namespace velmo {

class MessengerState;

/// How others get a file from the server, as stated in its message.
struct ServerCopy {
    std::string blob;
    std::string get;
    std::string key; ///< base64url
};

struct UploadFailure {
    std::string reason; ///< for the log
    bool refused;       ///< the server refused it, or the file is incomplete: trying again doesn't help
};

/// Leaves a sealed copy of a file on the server for people who are offline.
awaitable<std::expected<ServerCopy, UploadFailure>> upload(std::shared_ptr<MessengerState> state,
                                                           SentFile sent);

} // namespace velmo
