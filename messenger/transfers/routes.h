#pragma once
#include "messenger/engine/async.h"
#include "messenger/records/files.h"

#include <memory>
#include <string>
#include <vector>

/// The two roads on which a received file comes. Each stores the blocks that are missing; whether they are
/// the file is up to the caller, who has claimed it.
namespace velmo {

class MessengerState;

enum class Delivery : std::uint8_t {
    Whole,
    NotWhole,
    NoCopy, ///< the server has none any more
};

/// How others know a file: see messenger/records/sent_ids.h.
std::string sent_id(MessengerState& state, const std::string& file);

/// From the server.
awaitable<Delivery> download(std::shared_ptr<MessengerState> state, SentFile sent,
                             std::vector<std::uint32_t> missing);
/// Straight from somebody who has it.
awaitable<Delivery> receive(std::shared_ptr<MessengerState> state, SentFile sent,
                            std::vector<std::uint32_t> missing, AccountId holder);

} // namespace velmo
