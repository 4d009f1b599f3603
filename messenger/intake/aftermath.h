#pragma once
#include "messenger/event.h"

#include <functional>
#include <set>
#include <string>
#include <vector>

namespace velmo {

class MessengerState;

/// What follows once a transaction of the intake is committed, in the order in which it was asked for. Ask
/// last, when nothing can fail any more.
class Aftermath {
public:
    using Step = std::function<void(MessengerState&)>;

    void then(Step step) { m_steps.push_back(std::move(step)); }
    void tell(Event event);
    /// Messages of a chat changed, and its line in the chat list. Told once, however many of them came.
    void tell_chat_changed(const std::string& conversation);

    /// Who counts as a contact or member changed.
    void refresh_watch() { m_refresh_watch = true; }
    void wake_outbox() { m_wake_outbox = true; }

    /// A message has arrived for good, and its sender may know.
    struct Received {
        AccountId sender;
        std::string conversation;
        std::string message;
    };
    void confirm(Received received) { m_received.push_back(std::move(received)); }
    const std::vector<Received>& received() const { return m_received; }

    void run(MessengerState& state);

private:
    std::vector<Step> m_steps;
    std::set<std::string> m_changed_chats;
    std::vector<Received> m_received;
    bool m_refresh_watch = false;
    bool m_wake_outbox = false;
};

} // namespace velmo
