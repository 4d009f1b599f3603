#include "messenger/engine/receipts.h"

#include "messenger/engine/own_status.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

namespace velmo {
namespace {

constexpr auto gathering = std::chrono::milliseconds(150);

} // namespace

void Receipts::add(const AccountId& sender, const std::string& conversation, MessageStatus reached,
                   const std::vector<std::string>& messages) {
    std::lock_guard lock(m_lock);
    auto& waiting = m_waiting[{sender, conversation, reached}];
    waiting.insert(waiting.end(), messages.begin(), messages.end());
}

void Receipts::send_soon(MessengerState& state) {
    std::lock_guard lock(m_lock);
    if (!m_waiting.empty() && !std::exchange(m_sending, true))
        state.spawn(send_later(state.shared_from_this()));
}

Receipts::Waiting Receipts::take(const MessengerState& state) {
    std::lock_guard lock(m_lock);
    m_sending = false;
    // When messages come in again, the receive loop calls back after the last of them.
    return state.net.has_event() ? Waiting() : std::exchange(m_waiting, {});
}

awaitable<void> Receipts::send_later(std::shared_ptr<MessengerState> state) {
    asio::steady_timer timer(state->executor, gathering);
    co_await timer.async_wait(use_awaitable);
    const bool is_invisible = status::mine(*state).state == StatusState::Invisible;
    for (const auto& [subject, messages] : state->receipts.take(*state)) {
        const auto& [sender, conversation, reached] = subject;
        if (is_invisible && reached == MessageStatus::Delivered)
            continue;
        for (const auto& batch : in_batches(messages)) {
            auto envelope = state->envelope(EnvelopeType::Receipt);
            envelope.conv = conversation;
            envelope.ids = batch;
            envelope.state = word_of(reached);
            // One after the other, so that what the user sends gets in between.
            co_await send_and_wait(state, sender, std::move(envelope));
        }
    }
}

} // namespace velmo
