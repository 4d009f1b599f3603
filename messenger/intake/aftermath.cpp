#include "messenger/intake/aftermath.h"

#include "messenger/engine/presence_watch.h"
#include "messenger/engine/state.h"

namespace velmo {

void Aftermath::tell(Event event) {
    then([event = std::move(event)](MessengerState& state) mutable { state.emit(std::move(event)); });
}

void Aftermath::tell_chat_changed(const std::string& conversation) {
    if (!m_changed_chats.insert(conversation).second)
        return;
    tell(events::MessagesChanged{conversation});
    tell(events::ConversationChanged{conversation});
}

void Aftermath::run(MessengerState& state) {
    for (auto& step : m_steps)
        step(state);
    if (m_refresh_watch)
        velmo::refresh_watch(state);
    if (m_wake_outbox)
        state.wake_outbox();
}

} // namespace velmo
