#pragma once
#include "net/net_client.h"

#include <cstdint>
#include <optional>

namespace velmo {

/// What becomes of an envelope in the outbox, given the server's answer.
enum class Outcome {
    Sent,       ///< The server has it.
    Repeat,     ///< It is sent again before anything else for its recipient. It may have arrived already.
    Forward,    ///< It is too large to be stored, but can be forwarded while its recipient is online.
    CrowdedOut, ///< Its recipient can't keep up with forwarded envelopes. It waits for a moment.
    Postpone,   ///< The server doesn't store it for its recipient now.
    Refused,    ///< It will never be accepted.
};

/// An envelope as it was sent.
struct Attempt {
    std::size_t size = 0;
    std::optional<std::int64_t> most_stored{}; ///< the size of the largest envelope that the server stores
    bool is_message = false;                   ///< The user sees whether it was sent.
    bool is_online = false;                    ///< the recipient
    bool was_forwarded = false;
};

Outcome outcome_of(const Reply& reply, const Attempt& attempt);

} // namespace velmo
