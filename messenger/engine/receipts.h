#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "core/kinds.h"
#include "messenger/engine/async.h"

#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <tuple>
#include <vector>

namespace velmo {

class MessengerState;

/// Tells people that their messages have arrived or were read. Receipts are collected for a moment and sent
/// together, but not while more messages are arriving or while something by the user is waiting to be sent:
/// after an absence, or in a flood of messages, receipts would keep the link busy. The server doesn't store
/// them for people who are offline. They get theirs when they come online, as long as the message still
/// exists here.
class Receipts {
public:
    /// Notes that messages of a sender have reached this state: Delivered or Read. While the user is
    /// invisible, only the latter is sent.
    void add(const AccountId& sender, const std::string& conversation, MessageStatus reached,
             const std::vector<std::string>& messages);
    /// Call this after add(), as soon as no more messages are waiting to be processed.
    void send_soon(MessengerState& state);
    /// Adds the receipts that this person missed while they were offline. Call this before send_soon().
    void came_online(MessengerState& state, const AccountId& sender);
    /// Stores the receipts that haven't been sent, for a later run. Call this when the messenger stops.
    void put_away(MessengerState& state);
    /// Sends one receipt if it is time. The outbox calls this when it has nothing else to send. Returns false
    /// if there was none to send.
    static awaitable<bool> send_next(std::shared_ptr<MessengerState> state);

private:
    /// The messages of one sender in one conversation, in the order they reached the state.
    using Waiting = std::map<std::tuple<AccountId, std::string, MessageStatus>, std::vector<std::string>>;

    struct Due {
        AccountId to;
        Envelope receipt;
    };

    static awaitable<void> send_later(std::shared_ptr<MessengerState> state);
    Waiting pop(const MessengerState& state);
    void prepare(MessengerState& state, const Waiting& waiting);
    std::optional<Due> next();

    std::mutex m_lock;
    Waiting m_waiting;
    std::deque<Due> m_due; ///< each one stays until it was sent or stored
    bool m_gathering = false;
};

} // namespace velmo
