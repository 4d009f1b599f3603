#include "messenger/engine/own_status.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/proven_keys.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

namespace velmo::status {
namespace {

Envelope envelope_of(MessengerState& state, const PeerStatus& status) {
    auto envelope = status_envelope(status);
    envelope.ts = state.timestamp(envelope.ts);
    if (auto photo = settings::text(state, "photoId"); !photo.empty())
        envelope.photo_id = std::move(photo);
    proven_keys::attach_proof(envelope, state.identity);
    return envelope;
}

} // namespace

MyStatus mine(MessengerState& state) {
    return MyStatus::from_json(settings::text(state, "status")).at(now_ms());
}

Result<> store(MessengerState& state, MyStatus status) {
    std::tie(status.text, status.emoji) = text::trim_clip(status.text, status.emoji);
    if (!status.text && !status.emoji)
        status.text_until.reset();
    const auto json = status.to_json();
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, "status", bytes_of(json)));
        return {};
    });
}

void announce(MessengerState& state) {
    std::lock_guard lock(state.telling_status);
    const auto status = mine(state);
    state.net.set_invisible(status.state == StatusState::Invisible);
    state.emit(events::MyStatusChanged{status});
    const auto shown = status.for_peers(state.presence.automatic_state(), now_ms());
    for (const auto& account : state.presence.announce(shown))
        send_now(state, account, envelope_of(state, *shown));
}

void lapse(MessengerState& state) {
    const auto stored = MyStatus::from_json(settings::text(state, "status"));
    if (stored.at(now_ms()) == stored)
        return;
    // Read again, because the user may have set another status in the meantime.
    auto ended = state.store->write([&](sqlite::Connection& db) {
        return store(state, MyStatus::from_json(settings::text(db, "status")).at(now_ms()));
    });
    if (ended)
        announce(state);
}

void announce_to(MessengerState& state, std::string_view account) {
    std::lock_guard lock(state.telling_status);
    if (auto shown = mine(state).for_peers(state.presence.automatic_state(), now_ms()))
        send_now(state, account, envelope_of(state, *shown));
}

} // namespace velmo::status
