#include "messenger/intake/delivery_receipts.h"

#include "messenger/engine/own_status.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

namespace velmo {
namespace {

constexpr auto gathering = std::chrono::milliseconds(150);

bool is_invisible(MessengerState& state) { return status::mine(state).state == StatusState::Invisible; }

} // namespace

void DeliveryReceipts::add(const std::vector<Aftermath::Received>& received) {
    if (received.empty() || is_invisible(*m_state))
        return;
    std::lock_guard lock(m_lock);
    for (const auto& [sender, conversation, message] : received)
        m_waiting[{sender, conversation}].push_back(message);
}

void DeliveryReceipts::send_soon() {
    std::lock_guard lock(m_lock);
    if (!m_waiting.empty() && !std::exchange(m_sending, true))
        m_state->spawn(send_later(shared_from_this()));
}

DeliveryReceipts::Waiting DeliveryReceipts::take() {
    std::lock_guard lock(m_lock);
    m_sending = false;
    // When messages come in again, the receive loop calls back after the last of them.
    return m_state->net.has_event() ? Waiting() : std::exchange(m_waiting, {});
}

awaitable<void> DeliveryReceipts::send_later(std::shared_ptr<DeliveryReceipts> self) {
    asio::steady_timer timer(self->m_state->executor, gathering);
    co_await timer.async_wait(use_awaitable);
    const auto receipts = self->take();
    if (receipts.empty() || is_invisible(*self->m_state))
        co_return;
    for (const auto& [address, messages] : receipts) {
        for (const auto& batch : in_batches(messages)) {
            auto envelope = self->m_state->envelope(EnvelopeType::Receipt);
            envelope.conv = address.second;
            envelope.ids = batch;
            envelope.state = "delivered";
            // One after the other, so that what the user sends gets in between.
            co_await send_and_wait(self->m_state, address.first, std::move(envelope));
        }
    }
}

} // namespace velmo
