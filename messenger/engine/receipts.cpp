#include "messenger/engine/receipts.h"

#include "core/envelope.h"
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
    if (!m_waiting.empty() && !std::exchange(m_gathering, true))
        state.spawn(send_later(state.shared_from_this()));
}

Receipts::Waiting Receipts::take(const MessengerState& state) {
    std::lock_guard lock(m_lock);
    m_gathering = false;
    // When messages come in again, the receive loop calls back after the last of them.
    return state.net.has_event() ? Waiting() : std::exchange(m_waiting, {});
}

awaitable<void> Receipts::send_later(std::shared_ptr<MessengerState> state) {
    asio::steady_timer timer(state->executor, gathering);
    co_await timer.async_wait(use_awaitable);
    auto& self = state->receipts;
    const bool is_invisible = status::mine(*state).state == StatusState::Invisible;
    for (const auto& [subject, messages] : self.take(*state)) {
        const auto& [sender, conversation, reached] = subject;
        if (is_invisible && reached == MessageStatus::Delivered)
            continue;
        for (const auto& batch : in_batches(messages)) {
            auto receipt = state->envelope(EnvelopeType::Receipt);
            receipt.conv = conversation;
            receipt.ids = batch;
            receipt.state = word_of(reached);
            std::lock_guard lock(self.m_lock);
            self.m_due.push_back({.to = sender, .receipt = std::move(receipt)});
        }
    }
    state->wake_outbox();
}

std::optional<Receipts::Due> Receipts::next() {
    std::lock_guard lock(m_lock);
    if (m_due.empty())
        return std::nullopt;
    auto due = std::move(m_due.front());
    m_due.pop_front();
    return due;
}

awaitable<bool> Receipts::send_next(std::shared_ptr<MessengerState> state) {
    auto due = state->receipts.next();
    if (due)
        co_await send_and_wait(state, std::move(due->to), std::move(due->receipt));
    co_return due.has_value();
}

} // namespace velmo
