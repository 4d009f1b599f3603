#include "messenger/running/receive_loop.h"

#include "core/ids.h"
#include "core/log.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/ringing.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history.h"
#include "messenger/intake/handlers.h"
#include "messenger/intake/message_intake.h"
#include "messenger/notes/copies.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
#include "messenger/records/group_words.h"
#include "messenger/stickers/exchange.h"
#include "messenger/stickers/sets.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/file_sending.h"
#include "messenger/transfers/recovery.h"
#include "messenger/transfers/transfers.h"

#include <algorithm>

namespace velmo {
namespace {

/// Small enough that the user's own changes never wait long.
constexpr std::size_t most_together = 250;

void on(MessengerState& state, const link_event::Link& link) {
    state.emit(events::LinkState{link.state});
    if (link.state != LinkState::Offline)
        return;
    state.forget_presence();
    for (const auto& note : state.notes.all())
        note->disconnect();
}

/// What the server has discarded can't be redelivered.
void forget_old_marks(MessengerState& state, std::int64_t wait_days) {
    constexpr std::int64_t day = 24LL * 60 * 60 * 1000;
    const auto oldest = now_ms() - (std::max<std::int64_t>(wait_days, 30) + 1) * day;
    auto forgotten = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(effects::forget(db, oldest));
        return group_words::forget_sent(db, oldest);
    });
    if (!forgotten)
        log::warn("velmo_messenger", "can't remove old marks: {}", forgotten.error().text());
}

void on(MessengerState& state, const link_event::Ready& ready) {
    state.emit(events::LinkReport{ready.limits});
    status::announce(state);
    refresh_watch(state);
    state.wake_outbox();
    state.history.resume(state);
    for (const auto& note : state.notes.all())
        note->join();
    notes::go_on(state);
    fetching::go_on(state);
    sending::go_on(state);
    calls::withdraw_ended(state);
    forget_old_marks(state, ready.limits.wait_days);
}

void on(MessengerState& state, const link_event::Limits& report) {
    state.emit(events::LinkReport{report.limits});
}

void on(MessengerState& state, const link_event::Presence& presence) {
    if (!presence.online)
        return state.forget_presence(presence.account);
    if (!state.presence.come(presence.account))
        return;
    state.emit(events::Presence{presence.account, true});
    calls::channels::announce_to(state, presence.account);
    state.receipts.came_online(state, presence.account);
    calls::tell_running(state, presence.account);
    state.wake_outbox(); // something may have been waiting for them
    status::announce_to(state, presence.account);
    state.history.resume(state, presence.account);
    state.wake_answers();
    state.transfers.searches.came_online(presence.account);
    fetching::go_on(state, presence.account);
    stickers::send_requests(state, presence.account);
}

/// Already processed together with others.
void on(MessengerState&, const link_event::Message&) {}

void on(MessengerState&, const link_event::Other& other) {
    log::debug("velmo_messenger", "frame {}", other.frame.text("t").value_or("none"));
}

} // namespace

awaitable<void> receive_loop(std::shared_ptr<MessengerState> state) {
    go_on_with_files(*state);
    std::ignore = stickers::give_up_unfinished(*state);
    stickers::go_on_tidying(*state);
    MessageIntake intake(state);
    co_await intake.take_kept();
    std::vector<link_event::Message> messages;
    while (auto event = co_await state->net.next_event()) {
        auto* message = std::get_if<link_event::Message>(&*event);
        if (message)
            messages.push_back(std::move(*message));
        // Waiting messages are processed together, but nothing overtakes them.
        const bool more_may_come = message && messages.size() < most_together && state->net.has_event();
        if (!messages.empty() && !more_may_come)
            co_await intake.process(std::exchange(messages, {}));
        if (auto* other = std::get_if<link_event::Other>(&*event);
            other && notes::is_about_note(other->frame))
            notes::take_frame(*state, other->frame);
        else
            std::visit([&](const auto& what) { on(*state, what); }, *event);
        if (!state->net.has_event())
            state->receipts.send_soon(*state);
    }
}

} // namespace velmo
