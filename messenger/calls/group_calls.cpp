#include "messenger/calls/group_calls.h"

#include "core/ids.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/state.h"
#include "rtc/signaling.h"

#include <algorithm>
#include <array>
#include <ranges>

namespace velmo::calls {
namespace {

/// The call with this id that a group is in, as far as the user knows.
auto find(Table& table, std::string_view call) {
    return std::ranges::find_if(table.of_groups, [&](const auto& entry) { return entry.second.id == call; });
}

bool can_join(Table& table, std::string_view call) {
    return find(table, call) != table.of_groups.end() && !(table.current && table.current->shown.id == call);
}

/// Whether the server has closed the room, or nobody is in it. Enters it for a moment, which nobody there
/// notices.
awaitable<bool> is_deserted(std::shared_ptr<MessengerState> state, Room room) {
    using Answer = asio::experimental::concurrent_channel<void(boost::system::error_code, bool)>;
    const auto answer = std::make_shared<Answer>(state->executor, 1); // keeps the first one
    const auto listener = [answer, hosted = room.server](const rtc::RoomEvent& event, std::size_t) {
        const auto say = [&](bool deserted) { answer->try_send(boost::system::error_code(), deserted); };
        if (const auto* error = std::get_if<rtc::room_event::Error>(&event))
            say(error->code == "not_found");
        else if (const auto* welcome = std::get_if<rtc::room_event::Welcome>(&event))
            say(!hosted && welcome->peers.empty());
        else if (const auto* now = std::get_if<rtc::room_event::State>(&event);
                 now && now->state != rtc::RoomState::Connecting && now->state != rtc::RoomState::Joined)
            say(false);
    };
    const bool hosted = room.server;
    const rtc::Signaling visit(state->executor, state->server, std::move(room), rtc::visitor_id(), listener,
                               {.media_server = hosted});
    co_return co_await answer->async_receive(use_awaitable);
}

awaitable<void> pause(std::shared_ptr<MessengerState> state, std::chrono::milliseconds time) {
    asio::steady_timer timer(state->executor, time);
    co_await timer.async_wait(use_awaitable);
}

/// Whether a call that the user could join is over.
awaitable<bool> is_over(std::shared_ptr<MessengerState> state, Offer call) {
    const auto is_offered = [&] {
        return state->calls->with([&](Table& table) { return can_join(table, call.id); });
    };
    co_return is_offered() && co_await is_deserted(state, call.room) && is_offered();
}

awaitable<void> look(std::shared_ptr<MessengerState> state, Offer call) {
    if (!co_await is_over(state, call))
        co_return;
    // After the server was restarted, people who still hear each other return to the room one after the
    // other.
    if (!call.room.server) {
        co_await pause(state, state->calls->patience.in_empty_room);
        if (!co_await is_over(state, call))
            co_return;
    }
    stop_offering(*state, call.id);
}

awaitable<void> keep_looking(std::shared_ptr<MessengerState> state, std::string id) {
    while (true) {
        // Not everybody in the group should look at the same moment.
        const auto wait = state->calls->patience.between_looks;
        co_await pause(state, wait + wait * random_bytes<1>()[0] / 256);
        auto call = state->calls->with([&](Table& table) -> std::optional<Offer> {
            if (const auto found = find(table, id); found != table.of_groups.end())
                return found->second;
            table.looked_after.erase(id);
            return std::nullopt;
        });
        if (!call)
            co_return;
        co_await look(state, std::move(*call));
    }
}

/// Somebody has just left the call. Over a slow line, they leave its room a moment later.
awaitable<void> look_now(std::shared_ptr<MessengerState> state, Offer call) {
    const auto& patience = state->calls->patience;
    const std::array waits{std::chrono::milliseconds(0), patience.alone, patience.in_empty_room};
    for (const auto wait : waits) {
        co_await pause(state, wait);
        if (co_await is_over(state, call))
            co_return stop_offering(*state, call.id);
    }
}

/// Offers a running call unless the user already knows that their group goes on with it, or with a later one.
void offer_running(MessengerState& state, const Offer& call) {
    const bool is_news = state.calls->with([&](Table& table) {
        const auto known = table.of_groups.find(call.conversation);
        if (known == table.of_groups.end())
            return true;
        // Several people may report the same call. Whoever started it knows the earliest time.
        const auto& [id, since] = std::tie(known->second.id, known->second.since);
        const auto at_once = state.calls->patience.at_once.count();
        return id == call.id ? call.since < since : call.since >= since + at_once;
    });
    if (is_news)
        offer_to_join(state, call);
}

awaitable<void> offer_later(std::shared_ptr<MessengerState> state, Offer call,
                            std::chrono::milliseconds wait) {
    co_await pause(state, wait);
    if (!is_given_up(*state, call))
        offer_running(*state, call);
}

} // namespace

void offer_to_join(MessengerState& state, const Offer& call) {
    const bool is_new = state.calls->with([&](Table& table) {
        table.of_groups.insert_or_assign(call.conversation, call);
        return table.looked_after.insert(call.id).second;
    });
    if (is_new)
        state.spawn(keep_looking(state.shared_from_this(), call.id));
    state.emit(events::CallsChanged{call.conversation});
}

void take_running(MessengerState& state, Offer call) {
    if (conversation_kind(call.conversation) != ChatKind::Group)
        return;
    call.outlives_caller = !call.room.server;
    // A call that has only just begun may still ring here, or give way to another one that began at the same
    // moment.
    const auto at_once = state.calls->patience.at_once;
    const auto age = std::chrono::milliseconds(now_ms() - call.since);
    if (age < at_once)
        state.spawn(offer_later(state.shared_from_this(), std::move(call), at_once - age));
    else
        offer_running(state, call);
}

void offer_return(MessengerState& state, const OwnCall& call) {
    const Offer offer{.id = call.shown.id,
                      .conversation = *call.shown.conversation,
                      .caller = call.caller,
                      .room = call.room,
                      .since = call.since,
                      .video = call.shown.video,
                      .outlives_caller = !call.room.server};
    const bool has_another = state.calls->with([&](Table& table) {
        const auto known = table.of_groups.find(offer.conversation);
        return known != table.of_groups.end() && known->second.id != offer.id;
    });
    if (has_another) // the user may be on their way there
        return;
    offer_to_join(state, offer);
    state.spawn(look_now(state.shared_from_this(), offer));
}

void stop_offering(MessengerState& state, std::string_view call) {
    const auto group = state.calls->with([&](Table& table) -> std::optional<std::string> {
        const auto known = find(table, call);
        return known == table.of_groups.end() ? std::nullopt
                                              : std::optional(table.of_groups.extract(known).key());
    });
    if (group)
        state.emit(events::CallsChanged{*group});
}

void take_end_in_group(MessengerState& state, const End& end) {
    enum class News : std::uint8_t { None, Over, LeftByAnother };
    std::optional<Offer> call;
    const auto news = state.calls->with([&](Table& table) {
        const auto known = find(table, end.call);
        if (known == table.of_groups.end())
            return News::None;
        call = known->second;
        const bool may_join = can_join(table, end.call);
        if ((end.reason == "over" && may_join) || (call->caller == end.sender && !call->outlives_caller))
            return News::Over;
        return call->outlives_caller && may_join ? News::LeftByAnother : News::None;
    });
    if (news == News::Over)
        stop_offering(state, end.call);
    else if (news == News::LeftByAnother)
        state.spawn(look_now(state.shared_from_this(), *call));
}

void leave_group(MessengerState& state, std::string_view group) {
    channels::leave(state, group);
    const auto own = state.calls->with([&](Table& table) {
        const auto* call = table.current.get();
        return call && call->shown.conversation == group ? std::optional(call->serial) : std::nullopt;
    });
    if (own)
        end(state, {events::CallEnded::Reason::Left}, own);
    const auto offered = state.calls->with([&](Table& table) {
        const auto known = table.of_groups.find(group);
        return known == table.of_groups.end() ? std::string() : known->second.id;
    });
    stop_offering(state, offered);
}

void withdraw_ended(MessengerState& state) {
    const auto known = state.calls->with([](Table& table) {
        const auto calls = table.of_groups | std::views::values;
        return std::vector<Offer>(calls.begin(), calls.end());
    });
    for (const auto& call : known)
        state.spawn(look(state.shared_from_this(), call));
}

} // namespace velmo::calls
