#pragma once
#include "messenger/engine/async.h"
#include "messenger/intake/aftermath.h"
#include "messenger/intake/arrival.h"
#include "store/sqlite.h"

#include <memory>
#include <span>
#include <vector>

namespace velmo {

/// Stores received messages in the account's data, in the order they arrived.
class MessageIntake {
public:
    explicit MessageIntake(std::shared_ptr<MessengerState> state);

    /// Returns when all messages have been stored, rejected or dropped, and acknowledged. Waits while the
    /// data can't be written: later messages may depend on these, and the server only redelivers them in the
    /// next session.
    awaitable<void> process(std::vector<link_event::Message> messages);
    /// Processes envelopes that earlier versions kept for this one.
    awaitable<void> take_kept();

private:
    enum class Outcome { Stored, Refused, NotNow };

    std::vector<Arrival> open_all(std::vector<link_event::Message> messages);
    awaitable<void> store(std::vector<Arrival> arrivals);
    Outcome try_to_store(std::span<const Arrival> arrivals);
    void refuse(const Arrival& arrival);

    const std::shared_ptr<MessengerState> m_state;
};

/// Processes one message within the caller's write transaction.
sqlite::Result<void> take_in(MessengerState& state, sqlite::Connection& db, const Arrival& arrival,
                             Aftermath& after);

} // namespace velmo
