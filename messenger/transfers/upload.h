#pragma once
#include "core/records.h"
#include "messenger/engine/async.h"
#include "messenger/records/files.h"

#include <expected>
#include <memory>
#include <string>

namespace velmo {

class MessengerState;

/// How others get a file from the server: as its message tells them.
struct ServerCopy {
    std::string blob;
    std::string get;
    std::string key; ///< base64url
};

struct UploadFailure {
    std::string reason; ///< for the log
    bool refused;       ///< by the server, or by a file that isn't whole: trying again doesn't help
};

/// Leaves a sealed copy of an own file on the server, for those who are offline.
awaitable<std::expected<ServerCopy, UploadFailure>> upload(std::shared_ptr<MessengerState> state,
                                                           SentFile sent);

} // namespace velmo
