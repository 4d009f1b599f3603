#include "messenger/calls/ringing.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/calls/crossing.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

#include <algorithm>
#include <ctime>

namespace velmo::calls {
namespace {

bool is_group(std::string_view conversation) { return conversation_kind(conversation) == ChatKind::Group; }

/// Notes the missed call in the chat, unless that has been deleted.
sqlite::Result<bool> write_missed(sqlite::Connection& db, const Offer& call) {
    if (!TRY(ConversationRow::get(db, call.conversation)))
        return false;
    MessageRow message;
    message.id = new_message_id();
    message.conv = call.conversation;
    message.author = call.caller;
    message.ts = call.since;
    message.type = MessageKind::Call;
    message.text = call.video ? "Missed video call" : "Missed voice call";
    message.status = MessageStatus::Received;
    TRY(message.insert(db));
    TRY(db.run("UPDATE conversation SET lastTs = max(lastTs, ?), preview = ?, unread = unread + 1 "
               "WHERE id = ?",
               message.ts, message.text, message.conv));
    return true;
}

void record_missed(MessengerState& state, const Offer& call, bool busy) {
    const auto written = state.store->write([&](sqlite::Connection& db) { return write_missed(db, call); });
    if (written && *written) {
        state.emit(events::MessagesChanged{call.conversation});
        state.emit(events::ConversationChanged{call.conversation});
    }
    state.emit(events::MissedCall{call.id, call.conversation, call.caller, call.video, busy});
}

/// Ends the ringing of a call whose caller has given up.
void miss(MessengerState& state, std::string_view id, const std::optional<AccountId>& sender = {}) {
    const auto call = state.calls->with([&](Table& table) -> std::optional<Offer> {
        const auto& ringing = table.ringing;
        return ringing && ringing->id == id && (!sender || ringing->caller == *sender)
                   ? std::exchange(table.ringing, std::nullopt)
                   : std::nullopt;
    });
    if (!call)
        return;
    state.emit(events::CallEnded{call->id, events::CallEnded::Reason::Withdrawn, {}});
    record_missed(state, *call, false);
}

awaitable<void> miss_later(std::shared_ptr<MessengerState> state, std::string call,
                           std::chrono::milliseconds wait) {
    asio::steady_timer timer(state->executor, wait);
    co_await timer.async_wait(use_awaitable);
    miss(*state, call);
}

/// Whether the user is already talking in another call of the same group.
bool is_talking_in(MessengerState& state, const Offer& offer) {
    return state.calls->with([&](Table& table) {
        const auto* call = table.current.get();
        return call && call->shown.id != offer.id && call->shown.conversation == offer.conversation &&
               !call->shown.voice_channel && call->shown.connected_at;
    });
}

awaitable<void> end_when_alone(std::shared_ptr<MessengerState> state, std::uint64_t serial) {
    struct Left {
        int departures;
        bool is_over;
        std::chrono::nanoseconds slept;
    };
    const auto look = [&] {
        return state->calls->with([&](Table& table) -> std::optional<Left> {
            const auto* call = table.current.get();
            if (!call || call->serial != serial || call->anybody_present())
                return std::nullopt;
            return Left{call->departures, call->ended_elsewhere, time_asleep() - call->slept};
        });
    };
    const auto left = look();
    if (!left)
        co_return;
    // If this PC slept, that time counts as waiting.
    const auto& patience = state->calls->patience;
    const auto wait = std::max<std::chrono::nanoseconds>(patience.deserted - left->slept, patience.alone);
    asio::steady_timer timer(state->executor, left->is_over ? patience.alone : wait);
    co_await timer.async_wait(use_awaitable);
    // If somebody came back and left again, the wait starts over.
    if (const auto now = look(); now && now->departures == left->departures)
        end(*state, {events::CallEnded::Reason::Ended}, serial);
}

awaitable<void> end_when_empty(std::shared_ptr<MessengerState> state, std::uint64_t serial) {
    asio::steady_timer timer(state->executor, state->calls->patience.in_empty_room);
    co_await timer.async_wait(use_awaitable);
    const bool is_empty = state->calls->with([&](Table& table) {
        const auto* call = table.current.get();
        return call && call->serial == serial && !call->shown.connected_at && call->people.empty();
    });
    if (is_empty)
        end(*state, {events::CallEnded::Reason::Refused, "not_found"}, serial);
}

/// What the user's own call needs to know about a conversation.
struct Members {
    bool has_sender = false;
    std::size_t count = 0;
};
Members look_up(MessengerState& state, const std::string& conversation, const AccountId& sender) {
    const auto others = people_of(state, conversation);
    return {std::ranges::count(others, sender) > 0, others.size()};
}

events::CallEnded::Reason reason_of(const OwnCall& call, const End& end) {
    if (!call.shown.outgoing || call.shown.connected_at)
        return events::CallEnded::Reason::Ended;
    return end.reason == "busy" ? events::CallEnded::Reason::Busy : events::CallEnded::Reason::Declined;
}

/// Ends the user's own call if nobody is left and nobody can still join.
void end_own(MessengerState& state, const End& said) {
    const auto conversation = state.calls->with([&](Table& table) {
        return table.current && table.current->shown.id == said.call ? table.current->shown.conversation
                                                                     : std::nullopt;
    });
    const auto members = conversation ? look_up(state, *conversation, said.sender) : Members();
    if (!members.has_sender)
        return;
    struct Over {
        std::uint64_t serial;
        events::CallEnded::Reason reason;
    };
    const auto over = state.calls->with([&](Table& table) -> std::optional<Over> {
        auto* call = table.current.get();
        if (!call || call->shown.id != said.call)
            return std::nullopt;
        if (call->shown.outgoing && !call->shown.connected_at && is_group(*conversation)) {
            call->decliners.insert(said.sender);
            if (call->decliners.size() < members.count)
                return std::nullopt;
        }
        // If somebody other than the caller leaves, the call goes on. The user may still be joining.
        const auto offered = table.of_groups.find(*conversation);
        if (!call->shown.outgoing && !call->shown.connected_at && offered != table.of_groups.end() &&
            offered->second.id == said.call)
            return std::nullopt;
        call->ended_elsewhere = true;
        // Others may continue the call: members of the group, or people who joined by its link.
        if (is_group(*conversation) ? call->anybody_present() : call->anybody_present(said.sender))
            return std::nullopt;
        return Over{call->serial, reason_of(*call, said)};
    });
    if (!over)
        return;
    // Another member of the group may still be joining.
    if (is_group(*conversation) && over->reason == events::CallEnded::Reason::Ended)
        wait_alone(state, over->serial);
    else
        end(state, {over->reason}, over->serial);
}

/// Somebody who calls again has left the previous call, even if their program couldn't say so. Otherwise the
/// user would stay in an empty call, and the caller would hear that they are busy.
void end_left_call(MessengerState& state, const Offer& offer) {
    const auto left = state.calls->with([&](Table& table) -> std::optional<std::uint64_t> {
        const auto* call = table.current.get();
        if (!call || call->shown.id == offer.id || is_group(offer.conversation) ||
            call->shown.conversation != offer.conversation)
            return std::nullopt;
        const bool both_call = call->shown.outgoing && !call->shown.connected_at;
        return both_call || call->anybody_present(offer.caller) ? std::nullopt : std::optional(call->serial);
    });
    if (left)
        end(state, {events::CallEnded::Reason::Ended}, left);
}

} // namespace

std::vector<AccountId> people_of(MessengerState& state, const std::string& conversation) {
    return state.store
        ->read([&](sqlite::Connection& db) -> sqlite::Result<std::vector<AccountId>> {
            const auto chat = TRY(ConversationRow::get(db, conversation));
            return chat ? TRY(recipients(db, *chat)) : std::vector<AccountId>();
        })
        .value_or(std::vector<AccountId>());
}

void take_offer(MessengerState& state, const Offer& offer) {
    // An offer that was waiting on the server may arrive too late to ring, or after the news that the call is
    // over.
    const auto left = state.calls->patience.ringing - std::chrono::milliseconds(now_ms() - offer.since);
    if (left <= std::chrono::milliseconds::zero() || is_given_up(state, offer))
        return record_missed(state, offer, false);
    if (is_group(offer.conversation) && meet_in_group(state, offer))
        return;
    // Somebody who rings a group during a call doesn't know about that call yet.
    const bool is_unaware = is_group(offer.conversation) && is_talking_in(state, offer);
    if (is_group(offer.conversation) && !is_unaware)
        offer_to_join(state, offer);
    end_left_call(state, offer);
    if (meet_halfway(state, offer))
        return;
    enum class Answer : std::uint8_t { Busy, Known, Rings };
    const auto answer = state.calls->with([&](Table& table) {
        const auto is_other = [&](const std::string& id) { return id != offer.id; };
        if ((table.current && is_other(table.current->shown.id)) ||
            (table.ringing && is_other(table.ringing->id)))
            return Answer::Busy;
        if (table.current || table.ringing)
            return Answer::Known;
        table.ringing = offer;
        return Answer::Rings;
    });
    if (answer == Answer::Busy) {
        tell_end(
            state,
            {.call = offer.id, .conversation = offer.conversation, .reason = "busy", .to = offer.caller});
        if (is_unaware) // they can join now, so the user misses nothing
            tell_running(state, offer.caller, true);
        else
            record_missed(state, offer, true);
    } else if (answer == Answer::Rings) {
        state.emit(events::CallOffered{offer.id, offer.conversation, offer.caller, offer.video, offer.since});
        state.spawn(miss_later(state.shared_from_this(), offer.id, left));
    }
}

bool is_given_up(MessengerState& state, const Offer& offer) {
    return state.calls->with(
        [&](Table& table) { return std::ranges::count(table.over, std::pair(offer.id, offer.caller)) > 0; });
}

bool is_over(MessengerState& state, const std::string& call, const std::string& conversation) {
    if (is_group(conversation))
        return false;
    const auto people = people_of(state, conversation);
    return state.calls->with([&](Table& table) {
        return std::ranges::any_of(table.over, [&](const auto& end) {
            return end.first == call && std::ranges::count(people, end.second) > 0;
        });
    });
}

void take_end(MessengerState& state, const End& said) {
    constexpr std::size_t most_remembered = 16;
    state.calls->with([&](Table& table) {
        table.over.emplace_back(said.call, said.sender);
        if (table.over.size() > most_remembered)
            table.over.pop_front();
        table.given_up.erase({said.call, said.sender});
    });
    miss(state, said.call, said.sender);
    take_end_in_group(state, said);
    end_own(state, said);
}

void wait_alone(MessengerState& state, std::uint64_t serial) {
    state.spawn(end_when_alone(state.shared_from_this(), serial));
}

void wait_for_others(MessengerState& state, std::uint64_t serial) {
    const bool should_be_there = state.calls->with([&](Table& table) {
        const auto* call = table.current.get();
        return call && call->serial == serial && call->shown.conversation && !call->shown.voice_channel &&
               !call->shown.outgoing;
    });
    if (should_be_there)
        state.spawn(end_when_empty(state.shared_from_this(), serial));
}

std::chrono::nanoseconds time_asleep() {
    const auto read = [](clockid_t clock) {
        std::timespec now{};
        ::clock_gettime(clock, &now);
        return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
    };
    // One clock stands still meanwhile, and the other doesn't.
    return read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC);
}

void tell_end(MessengerState& state, const EndNotice& notice) {
    auto envelope = state.envelope(EnvelopeType::CallEnd);
    envelope.conv = notice.conversation;
    envelope.target = notice.call;
    envelope.state = notice.reason;
    const auto people = notice.to ? std::vector{*notice.to} : people_of(state, notice.conversation);
    for (const auto& account : people)
        send_now(state, account, envelope, "eph",
                 notice.may_ring ? json::Object{{"ring_end", notice.call}} : json::Object());
}

void tell_running(MessengerState& state, const AccountId& account, bool wants_in) {
    auto envelope = state.envelope(EnvelopeType::Call);
    const bool is_told = state.calls->with([&](Table& table) {
        const auto* call = table.current.get();
        if (!call || call->shown.voice_channel || !call->shown.conversation ||
            !is_group(*call->shown.conversation))
            return false;
        const auto offered = table.of_groups.find(*call->shown.conversation);
        const bool is_known = offered != table.of_groups.end() && offered->second.id == call->shown.id;
        const auto& beginner = is_known ? offered->second.caller : state.account();
        // Once its beginner has left, the call isn't offered to newcomers any more.
        const bool beginner_left = !is_known && !call->shown.outgoing;
        if (!wants_in && (beginner_left || (beginner != account && beginner != state.account())))
            return false;
        envelope.id = call->shown.id;
        envelope.conv = call->shown.conversation;
        envelope.room = call->room.link();
        envelope.video = call->shown.video;
        envelope.since = is_known ? offered->second.since : call->shown.started_at;
        return true;
    });
    if (is_told && std::ranges::count(people_of(state, *envelope.conv), account) > 0)
        send_now(state, account, envelope, "call");
}

void offer_to_newcomers(MessengerState& state, const std::vector<AccountId>& newcomers) {
    for (const auto& account : newcomers)
        if (state.presence.is_online(account))
            tell_running(state, account);
}

std::optional<Offer> take_ringing(MessengerState& state, std::string_view call) {
    return state.calls->with([&](Table& table) {
        return table.ringing && table.ringing->id == call ? std::exchange(table.ringing, std::nullopt)
                                                          : std::nullopt;
    });
}

void ring_on(MessengerState& state, const Offer& offer) { take_offer(state, offer); }

void refuse_ringing(MessengerState& state, std::string_view called) {
    const std::int64_t just_now = now_ms() - state.calls->patience.at_once.count();
    const auto call = state.calls->with([&](Table& table) {
        const bool calls_back = table.ringing && table.ringing->conversation == called &&
                                (!is_group(called) || table.ringing->since > just_now);
        return calls_back ? std::nullopt : std::exchange(table.ringing, std::nullopt);
    });
    if (!call)
        return;
    tell_end(state,
             {.call = call->id, .conversation = call->conversation, .reason = "busy", .to = call->caller});
    state.emit(events::CallEnded{call->id, events::CallEnded::Reason::Declined, {}});
}

void ring(MessengerState& state, const std::vector<AccountId>& people, const Envelope& call) {
    for (const auto& account : people)
        send_now(state, account, call, "call", {{"ring", call.id}});
}

} // namespace velmo::calls
