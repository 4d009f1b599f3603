#include "core/ids.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/ringing.h"
#include "messenger/engine/state.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"

#include <algorithm>

/// Handles what others send about calls. Most of it is worthless a moment later, so it isn't stored, but
/// handled in memory after the transaction.
namespace velmo::incoming {

sqlite::Result<bool> call(const Incoming& in) {
    const auto& [conversation, link] = std::tie(in.envelope.conv, in.envelope.room);
    if (!conversation || !link || !is_usable_id(in.envelope.id) ||
        !TRY(may_write(in.db, in.own(), *conversation, in.sender)))
        return false;
    auto room = parse_room_link(*link);
    if (!room)
        return false;
    calls::Offer offer{.id = in.envelope.id,
                       .conversation = *conversation,
                       .caller = in.sender,
                       .room = std::move(*room),
                       .since = now_ms(),
                       .video = in.envelope.video.value_or(false)};
    // Others can name any time at all.
    const auto until_now = [now = offer.since](std::int64_t time) {
        return std::clamp<std::int64_t>(time, 0, now);
    };
    if (const auto& since = in.envelope.since) {
        offer.since = until_now(*since);
        if (const auto own = TRY(MessageRow::get(in.db, offer.id)); own && own->author.empty())
            offer.caller = in.own();
        in.after.then([offer](MessengerState& state) { calls::take_running(state, offer); });
        return false;
    }
    // Otherwise, the server could make it ring again in the caller's name: soon, or when the note about it is
    // gone.
    constexpr std::int64_t month = 30LL * 24 * 60 * 60 * 1000;
    if (TRY(effects::known(in)) || in.envelope.ts + month < now_ms())
        return false;
    TRY(effects::store(in, *conversation));
    if (in.stored_at)
        offer.since = until_now(*in.stored_at);
    in.after.then([offer](MessengerState& state) { calls::take_offer(state, offer); });
    return false;
}

sqlite::Result<bool> call_end(const Incoming& in) {
    in.after.then([end = calls::End{.call = in.envelope.target.value_or(in.envelope.id),
                                    .sender = in.sender,
                                    .reason = in.envelope.state.value_or("ended")}](MessengerState& state) {
        calls::take_end(state, end);
    });
    return false;
}

sqlite::Result<bool> voice(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.conv || conversation_kind(*envelope.conv) != ChatKind::Group ||
        !TRY(is_member(in.db, *envelope.conv, in.sender)))
        return false;
    const bool is_there = envelope.state == "in" || envelope.state == "on";
    const auto room = is_there && envelope.room ? parse_room_link(*envelope.room) : std::nullopt;
    std::optional<calls::Meeting> meeting;
    if (room && !room->server)
        meeting = {*room, envelope.since.value_or(envelope.ts)};
    in.after.then(
        [group = *envelope.conv, sender = in.sender, ts = envelope.ts, meeting](MessengerState& state) {
            calls::channels::process(state, group, sender, ts, meeting);
        });
    return false;
}

} // namespace velmo::incoming
