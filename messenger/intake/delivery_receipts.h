#pragma once
#include "messenger/engine/async.h"
#include "messenger/intake/aftermath.h"

#include <map>
#include <memory>
#include <mutex>

namespace velmo {

/// Tells people that their messages have arrived. What comes within a moment is told together, and nobody is
/// told while more is coming in: after an absence that would keep the link busy for minutes. Told once, or
/// not at all.
class DeliveryReceipts : public std::enable_shared_from_this<DeliveryReceipts> {
public:
    explicit DeliveryReceipts(std::shared_ptr<MessengerState> state) : m_state(std::move(state)) {}

    void add(const std::vector<Aftermath::Received>& received);
    /// To be called whenever nothing more waits to be taken in.
    void send_soon();

private:
    /// The messages of one sender in one conversation, in the order of their arrival.
    using Waiting = std::map<std::pair<AccountId, std::string>, std::vector<std::string>>;

    static awaitable<void> send_later(std::shared_ptr<DeliveryReceipts> self);
    Waiting take();

    const std::shared_ptr<MessengerState> m_state;
    std::mutex m_lock;
    Waiting m_waiting;
    bool m_sending = false;
};

} // namespace velmo
