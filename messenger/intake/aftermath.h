#pragma once
#include "messenger/event.h"

#include <functional>
#include <set>
#include <string>
#include <vector>

namespace velmo {

class MessengerState;

/// Collects what must happen after a transaction of the intake has been committed, in the order requested.
/// Request it last, when nothing can fail any more.
class Aftermath {
public:
    using Step = std::function<void(MessengerState&)>;

    void then(Step step) { m_steps.push_back(std::move(step)); }
    void tell(Event event);
    /// Reports that messages of a chat and its entry in the chat list changed. Reported once for any number
    /// of messages.
    void tell_chat_changed(const std::string& conversation);

    /// Call this when contacts or members changed.
    void refresh_watch() { m_refresh_watch = true; }
    void wake_outbox() { m_wake_outbox = true; }

    /// A message has been stored, and its sender may be told.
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
