#include "messenger/calls/crossing.h"

#include "core/ids.h"
#include "core/log.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/state.h"

namespace velmo::calls {
namespace {

bool is_group(const Offer& offer) { return conversation_kind(offer.conversation) == ChatKind::Group; }

/// Whether the user is calling the very people who are now calling them, and nobody has answered yet.
bool crosses(const OwnCall& own, const Offer& offer) {
    return own.shown.id != offer.id && own.shown.outgoing && !own.shown.connected_at &&
           own.shown.conversation == offer.conversation;
}

/// If the user has turned off the microphone in their own call, they are muted in the other one, too.
bool is_muted(MessengerState& state) {
    const auto media = state.calls->with(
        [](Table& table) { return table.current ? table.current->media : std::shared_ptr<OwnMedia>(); });
    return media && !media->tracks.microphone->is_on();
}

/// Moves the user from their own call to another one. Returns false if they have hung up in the meantime.
awaitable<bool> move(std::shared_ptr<MessengerState> state, std::uint64_t own, Offer offer) {
    const bool muted = is_muted(*state);
    if (!end(*state, {events::CallEnded::Reason::Withdrawn}, own))
        co_return false;
    if (const auto entered = co_await enter(state, offer, muted); !entered) {
        log::warn("velmo_messenger::calls", "call: can't join the other one: {}", entered.error().message());
        ring_on(*state, offer);
    }
    co_return true;
}

awaitable<void> change_over(std::shared_ptr<MessengerState> state, std::uint64_t own, Offer offer) {
    const auto turn = co_await state->calls->entering.lock();
    // If the user has hung up, perhaps the other person has, too.
    if (!co_await move(state, own, offer) && !is_over(*state, offer.id, offer.conversation))
        take_offer(*state, offer);
}

/// Whether neither caller can have known about the other one's call. Whoever has declined or left a call
/// knows it.
bool began_at_once(const Table& table, const Offer& known, const Offer& other,
                   std::chrono::milliseconds within) {
    return known.id != other.id && known.caller != other.caller &&
           std::abs(double(known.since) - double(other.since)) < double(within.count()) &&
           std::ranges::count(table.over, std::pair(known.id, other.caller)) == 0;
}

/// The call that the user is in, if it belongs to this group.
OwnCall* own_call_in(Table& table, const std::string& group) {
    auto* call = table.current.get();
    return call && call->shown.conversation == group && !call->shown.voice_channel ? call : nullptr;
}

/// The calls of a group that the user knows of: the one that they were offered, and the one that they are in.
std::vector<Offer> known_calls(Table& table, const std::string& group) {
    std::vector<Offer> known;
    if (const auto offered = table.of_groups.find(group); offered != table.of_groups.end())
        known.push_back(offered->second);
    // The user may have joined a call that began long ago.
    const auto* own = own_call_in(table, group);
    if (own && (known.empty() || known.front().id != own->shown.id))
        known.push_back({.id = own->shown.id,
                         .conversation = group,
                         .caller = own->caller,
                         .room = own->room,
                         .since = own->since});
    return known;
}

/// Moves the user to the call that their group goes on with. They may be on their way into another one.
awaitable<void> follow_group(std::shared_ptr<MessengerState> state, Offer offer) {
    const auto turn = co_await state->calls->entering.lock();
    const auto own = state->calls->with([&](Table& table) -> std::optional<std::uint64_t> {
        const auto offered = table.of_groups.find(offer.conversation);
        const auto* call = own_call_in(table, offer.conversation);
        const bool goes_on = offered != table.of_groups.end() && offered->second.id == offer.id;
        return goes_on && call && call->shown.id != offer.id ? std::optional(call->serial) : std::nullopt;
    });
    if (own)
        co_await move(state, *own, std::move(offer));
}

/// The caller should find out by themselves that their group goes on with another call. Older programs don't.
awaitable<void> refuse_later(std::shared_ptr<MessengerState> state, Offer offer) {
    asio::steady_timer timer(state->executor, state->calls->patience.at_once);
    co_await timer.async_wait(use_awaitable);
    const bool goes_on =
        state->calls->with([&](Table& table) { return table.given_up.erase({offer.id, offer.caller}) > 0; });
    if (!goes_on)
        co_return;
    tell_end(*state,
             {.call = offer.id, .conversation = offer.conversation, .reason = "busy", .to = offer.caller});
    tell_running(*state, offer.caller, true);
}

} // namespace

awaitable<Result<>> enter(std::shared_ptr<MessengerState> state, Offer offer, bool muted) {
    channels::leave(*state);
    // The server ends a call whose host doesn't come back, perhaps after a restart of their program.
    const bool hosts = offer.room.server && offer.caller == state->account();
    co_return co_await start(state, {.id = std::move(offer.id),
                                     .room = std::move(offer.room),
                                     .conversation = std::move(offer.conversation),
                                     .caller = std::move(offer.caller),
                                     .since = offer.since,
                                     .video = offer.video,
                                     .muted = muted,
                                     .host = hosts});
}

awaitable<bool> meet_caller(std::shared_ptr<MessengerState> state) {
    std::uint64_t own = 0;
    auto offer = state->calls->with([&](Table& table) -> std::optional<Offer> {
        if (!table.current || !table.ringing || !crosses(*table.current, *table.ringing))
            return std::nullopt;
        own = table.current->serial;
        return std::exchange(table.ringing, std::nullopt);
    });
    if (!offer)
        co_return false;
    co_return co_await move(state, own, std::move(*offer));
}

/// Both sides keep the call whose id sorts first, so they agree without negotiating.
bool meet_halfway(MessengerState& state, const Offer& offer) {
    std::optional<std::uint64_t> given_up;
    const bool crossing = state.calls->with([&](Table& table) {
        if (!table.current || is_group(offer) || !crosses(*table.current, offer))
            return false;
        if (offer.id < table.current->shown.id)
            given_up = table.current->serial;
        return true;
    });
    if (given_up)
        state.spawn(change_over(state.shared_from_this(), *given_up, offer));
    return crossing;
}

/// Here, too, the call whose id sorts first goes on.
bool meet_in_group(MessengerState& state, const Offer& offer) {
    const auto within = state.calls->patience.at_once;
    enum class GoesOn : std::uint8_t { Both, Known, New };
    std::optional<Offer> rang;
    const auto what = state.calls->with([&](Table& table) {
        auto known = known_calls(table, offer.conversation);
        std::erase_if(known, [&](const Offer& call) { return !began_at_once(table, call, offer, within); });
        if (known.empty())
            return GoesOn::Both;
        if (std::ranges::any_of(known, [&](const Offer& call) { return call.id < offer.id; })) {
            table.given_up.emplace(offer.id, offer.caller);
            return GoesOn::Known;
        }
        table.of_groups.insert_or_assign(offer.conversation, offer);
        if (!table.current && table.ringing && table.ringing->conversation == offer.conversation)
            rang = std::exchange(table.ringing, std::nullopt);
        return GoesOn::New;
    });
    if (what == GoesOn::Known)
        state.spawn(refuse_later(state.shared_from_this(), offer));
    if (rang) { // now the new one rings instead
        state.emit(events::CallEnded{rang->id, events::CallEnded::Reason::Withdrawn, {}});
        return false;
    }
    if (what == GoesOn::New) {
        offer_to_join(state, offer);
        state.spawn(follow_group(state.shared_from_this(), offer));
    }
    return what != GoesOn::Both;
}

} // namespace velmo::calls
