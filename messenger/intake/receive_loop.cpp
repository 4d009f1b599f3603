#include "messenger/intake/receive_loop.h"

#include "core/log.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/people.h"
#include "messenger/engine/state.h"

namespace velmo {
namespace {

void take(MessengerState& state, const link_event::Link& link) {
    state.emit(events::LinkState{link.state});
    if (link.state == LinkState::Offline)
        forget_presence(state);
}

void take(MessengerState& state, const link_event::Ready& ready) {
    state.emit(events::LinkReport{ready.limits});
    status::announce(state);
    refresh_watch(state);
    state.wake_outbox();
}

void take(MessengerState& state, const link_event::Limits& report) {
    state.emit(events::LinkReport{report.limits});
}

void take(MessengerState& state, const link_event::Presence& presence) {
    if (!presence.online) {
        const bool had_status = state.presence.go(presence.account);
        state.emit(events::Presence{presence.account, false});
        if (had_status)
            state.emit(events::ContactStatus{presence.account, std::nullopt});
        return;
    }
    const bool envelopes_wait = state.presence.come(presence.account);
    state.emit(events::Presence{presence.account, true});
    if (envelopes_wait)
        state.wake_outbox();
    status::announce_to(state, presence.account);
}

/// Not acknowledged, a message stays with the server.
void take(MessengerState&, const link_event::Message&) {}

void take(MessengerState&, const link_event::Other& other) {
    log::debug("velmo_messenger", "frame {}", other.frame.text("t").value_or("none"));
}

} // namespace

awaitable<void> receive_loop(std::shared_ptr<MessengerState> state) {
    while (auto event = co_await state->net.next_event()) {
        std::visit([&](const auto& what) { take(*state, what); }, *event);
    }
}

} // namespace velmo
