#pragma once
#include "messenger/engine/async.h"
#include "messenger/intake/aftermath.h"
#include "messenger/intake/arrival.h"
#include "store/sqlite.h"

#include <memory>
#include <span>
#include <vector>

namespace velmo {

/// Puts messages into the account's data, in the order in which they came.
class MessageIntake {
public:
    explicit MessageIntake(std::shared_ptr<MessengerState> state);

    /// Returns when everything is stored, refused or dropped, and acknowledged. While the data can't be
    /// written it waits: what follows may build on these messages, and the server brings them again only in
    /// the next session.
    awaitable<void> take(std::vector<link_event::Message> messages);
    /// Takes in what earlier versions kept for this one.
    awaitable<void> take_kept();

private:
    enum class Outcome { Stored, Refused, NotNow };

    std::vector<Arrival> open_all(std::vector<link_event::Message> messages);
    awaitable<void> store(std::vector<Arrival> arrivals);
    Outcome try_to_store(std::span<const Arrival> arrivals);
    void refuse(const Arrival& arrival);

    const std::shared_ptr<MessengerState> m_state;
};

/// Takes in one message, inside the caller's write transaction.
sqlite::Result<void> take_in(MessengerState& state, sqlite::Connection& db, const Arrival& arrival,
                             Aftermath& after);

} // namespace velmo
