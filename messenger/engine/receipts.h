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

/// Tells people that their messages have arrived, or were read. What comes within a moment is told together,
/// and nobody is told while more is coming in, or while something of the user's own waits: after an absence,
/// or when somebody writes without end, that would keep the link busy. The server keeps none of that for
/// people who are offline: they are told when they come, as long as the message is here.
class Receipts {
public:
    /// Notes that messages of a sender have reached this state: Delivered or Read. While the user is
    /// invisible, only the latter is sent.
    void add(const AccountId& sender, const std::string& conversation, MessageStatus reached,
             const std::vector<std::string>& messages);
    /// Call this after add(), as soon as no more messages are waiting to be processed.
    void send_soon(MessengerState& state);
    /// Adds what that person couldn't be told earlier. To be called before send_soon().
    void came_online(MessengerState& state, const AccountId& sender);
    /// To be called at the end: a later run tells the rest.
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
    Waiting take(const MessengerState& state);
    void prepare(MessengerState& state, const Waiting& waiting);
    std::optional<Due> next();

    std::mutex m_lock;
    Waiting m_waiting;
    std::deque<Due> m_due; ///< each stays until it is told, or stored
    bool m_gathering = false;
};

} // namespace velmo
