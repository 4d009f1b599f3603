#include "messenger/calls/crossing.h"

#include "core/ids.h"
#include "core/log.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/state.h"

namespace velmo::calls {
namespace {

/// Whether the user is calling the very person who is now calling them, and nobody has answered yet.
bool crosses(const OwnCall& own, const Offer& offer) {
    return own.shown.id != offer.id && own.shown.outgoing && !own.shown.connected_at &&
           own.shown.conversation == offer.conversation &&
           conversation_kind(offer.conversation) != ChatKind::Group;
}

/// If the user has turned off the microphone in their own call, they are muted in the other one, too.
bool is_muted(MessengerState& state) {
    const auto media = state.calls->with(
        [](Table& table) { return table.current ? table.current->media : std::shared_ptr<OwnMedia>(); });
    return media && !media->tracks.microphone->is_on();
}

awaitable<void> change_over(std::shared_ptr<MessengerState> state, std::uint64_t own, Offer offer) {
    const auto turn = co_await state->calls->entering.lock();
    const bool muted = is_muted(*state);
    if (!end(*state, {events::CallEnded::Reason::Ended}, own)) {
        // The user has hung up in the meantime. Perhaps the other person has, too.
        if (!is_over(*state, offer.id, offer.conversation))
            take_offer(*state, offer);
        co_return;
    }
    if (const auto entered = co_await enter(state, std::move(offer), muted); !entered)
        log::warn("velmo_messenger::calls", "call: can't join the other one: {}", entered.error().message());
}

} // namespace

awaitable<Result<>> enter(std::shared_ptr<MessengerState> state, Offer offer, bool muted) {
    channels::leave(*state);
    // The server ends a call whose host doesn't come back, perhaps after a restart of their program.
    const bool hosts = offer.room.server && offer.caller == state->account();
    co_return co_await start(state, {.id = std::move(offer.id),
                                     .room = std::move(offer.room),
                                     .conversation = std::move(offer.conversation),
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
    const bool muted = is_muted(*state);
    if (!offer || !end(*state, {events::CallEnded::Reason::Ended}, own))
        co_return false;
    co_return (co_await enter(state, std::move(*offer), muted)).has_value();
}

/// Both sides keep the call whose id sorts first, so they agree without negotiating.
bool meet_halfway(MessengerState& state, const Offer& offer) {
    std::optional<std::uint64_t> given_up;
    const bool crossing = state.calls->with([&](Table& table) {
        if (!table.current || !crosses(*table.current, offer))
            return false;
        if (offer.id < table.current->shown.id)
            given_up = table.current->serial;
        return true;
    });
    if (given_up)
        state.spawn(change_over(state.shared_from_this(), *given_up, offer));
    return crossing;
}

} // namespace velmo::calls
