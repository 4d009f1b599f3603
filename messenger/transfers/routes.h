#pragma once
#include "messenger/engine/async.h"
#include "messenger/records/file_rows.h"

#include <memory>
#include <string>
#include <vector>

/// The two ways to fetch a received file. Both store the missing blocks; the caller, who has claimed the
/// file, must check that they are its content.
namespace velmo {

class MessengerState;

enum class Delivery : std::uint8_t {
    Whole,
    NotWhole,
    NoCopy, ///< the server no longer has a copy
};

/// How others know a file: see messenger/records/sent_ids.h.
std::string sent_id(MessengerState& state, const std::string& file);

/// Fetches it from the server.
awaitable<Delivery> download(std::shared_ptr<MessengerState> state, SentFile sent,
                             std::vector<std::uint32_t> missing);
/// Fetches it directly from somebody who has it.
awaitable<Delivery> receive(std::shared_ptr<MessengerState> state, SentFile sent,
                            std::vector<std::uint32_t> missing, AccountId holder);

} // namespace velmo
