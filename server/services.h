#pragma once
#include "server/accounts.h"
#include "server/blobs.h"
#include "server/database_queue.h"
#include "server/media/strangers.h"
#include "server/message_store.h"
#include "server/pads.h"
#include "server/presence.h"
#include "server/rooms.h"
#include "server/server.h"
#include "server/sticker_folders.h"
#include "server/visits.h"

#include <chrono>
#include <map>
#include <optional>
#include <string>

namespace velmo::server {

/// Faults requested by tests. All are off in normal operation.
struct Faults {
    struct Refusal {
        std::int64_t count = 0;
        std::string code;
    };
    std::map<std::string, Refusal, std::less<>> refusals; ///< by type of frame

    /// The code with which to refuse this frame, if it should be.
    std::optional<std::string> refusal_of(std::string_view type) {
        auto refusal = refusals.find(type);
        if (refusal == refusals.end() || refusal->second.count <= 0)
            return std::nullopt;
        --refusal->second.count;
        return refusal->second.code;
    }

    bool ignore_acks = false;
    std::chrono::milliseconds delay{0}; ///< before a frame is sent to its client
};

/// What all connections share. Everything in here runs on the server's single loop.
struct Services {
    Services(boost::asio::any_io_executor executor_, const ServerOptions& options,
             DatabaseQueue& messages_database, DatabaseQueue& blobs_database, CallMedia call_media)
        : executor(std::move(executor_)), limits(options.limits), stored_messages(messages_database),
          blobs(blobs_database, options.data / "blobs"), stickers(options.data / "stickers"),
          rooms(executor, limits, std::move(call_media)) {}

    boost::asio::any_io_executor executor;
    ServerLimits limits;
    std::string tier = "free"; ///< the kind of all accounts; the other one is "paid"
    Faults faults;
    MessageStore stored_messages;
    Presence presence;
    Accounts accounts;
    Blobs blobs;
    Stickers stickers;
    Pads pads;
    Rooms rooms;
    Visits visits;
    forwarding::Strangers strangers{500};
    std::size_t unread = 0; ///< bytes that wait for clients to read them, all together
};

} // namespace velmo::server
