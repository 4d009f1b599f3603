#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "net/link_event.h"

#include <optional>
#include <string>

namespace velmo {

/// A message that has reached this account and been opened.
struct Arrival {
    AccountId sender;                   ///< authenticated by the server
    PublicKey key{};                    ///< the key that sealed it
    std::string kind;                   ///< "msg", "sync", "eph" or "call"
    std::optional<std::string> mid{};   ///< to be acknowledged
    std::int64_t ts = 0;                ///< the server's time
    Bytes content{};                    ///< the envelope as it was sealed
    std::optional<Envelope> envelope{}; ///< nothing if this version can't read it
    std::optional<std::int64_t> kept{}; ///< its row, if an earlier run couldn't process it
};

/// Returns nothing if the message wasn't sealed for this account by its sender.
std::optional<Arrival> open(const Identity& recipient, link_event::Message message);

} // namespace velmo
