#include "messenger/calls/volumes.h"

#include "core/ids.h"
#include "core/json.h"
#include "core/text.h"
#include "messenger/engine/state.h"
#include "messenger/records/names.h"

#include <cmath>

namespace velmo::calls {
namespace {

constexpr std::string_view setting = "call_volumes";

/// By account. Invalid data counts as empty.
using Volumes = std::map<AccountId, float>;

sqlite::Result<Volumes> load(sqlite::Connection& db) {
    const auto stored = TRY(Store::get_meta(db, setting));
    const auto parsed =
        stored && text::is_valid_utf8(text_of(*stored)) ? json::parse(text_of(*stored)) : json::Value();
    const auto* object = parsed ? parsed->as_object() : nullptr;
    Volumes volumes;
    if (!object)
        return volumes;
    for (const auto& [account, volume] : object->members()) {
        const auto number = volume.as_double();
        if (!number)
            return Volumes();
        volumes[account] = static_cast<float>(*number);
    }
    return volumes;
}

/// A volume that nobody has changed isn't stored.
sqlite::Result<void> keep(sqlite::Connection& db, const AccountId& account, float volume) {
    auto volumes = TRY(load(db));
    if (std::abs(volume - 1) < 0.005F)
        volumes.erase(account);
    else
        volumes[account] = volume;
    json::Object object;
    for (const auto& [who, value] : volumes)
        object.set(who, value);
    return Store::set_meta(db, setting, bytes_of(json::write(object)));
}

sqlite::Result<void> remember(sqlite::Connection& db, const AccountId& account, const std::string& name) {
    if (TRY(ContactRow::get(db, account)))
        return {};
    if (!name.empty())
        TRY(names::store(db, account, name, now_ms()));
    auto known = TRY(KnownPeerRow::get(db, account)).value_or(KnownPeerRow{.account = account, .name = {}});
    known.seen_at = now_ms();
    return known.upsert(db);
}

/// Whose volume to remember; nothing: nobody's.
struct Change {
    std::string call;
    std::optional<AccountId> account;
};

template <class Set> Result<Change> change(MessengerState& state, const std::string& peer, Set set) {
    return state.calls->with([&](Table& table) -> Result<Change> {
        auto* call = table.current.get();
        const auto person = call ? call->people.find(peer) : std::map<std::string, Participant>::iterator();
        if (!call || person == call->people.end())
            return std::unexpected(MessengerError::NoCall);
        set(*call, person->second);
        return Change{call->shown.id, call->is_secret() ? std::nullopt : person->second.shown.account};
    });
}

} // namespace

void meet(MessengerState& state, std::uint64_t serial, const rtc::call_report::PeerVerified& peer) {
    const auto is_secret = state.calls->with([&](Table& table) -> std::optional<bool> {
        const auto* call = table.current.get();
        return call && call->serial == serial ? std::optional(call->is_secret()) : std::nullopt;
    });
    if (!is_secret || *is_secret)
        return;
    if (state.profile != Messenger::Profile::Secret)
        std::ignore =
            state.store->write([&](sqlite::Connection& db) { return remember(db, peer.account, peer.name); });
    const auto volumes = state.store->read(load);
    if (!volumes || !volumes->contains(peer.account))
        return;
    state.calls->with([&](Table& table) {
        auto* call = table.current.get();
        if (!call || call->serial != serial)
            return;
        auto& person = call->person(peer.peer);
        if (std::exchange(person.volume_known, true))
            return;
        person.shown.volume = volumes->at(peer.account);
        call->line->set_volume(peer.peer, person.shown.volume);
    });
}

Result<> set_volume(MessengerState& state, const std::string& peer, float volume) {
    volume = std::clamp(volume, 0.0F, 2.0F);
    const auto changed = TRY(change(state, peer, [&](OwnCall& call, Participant& person) {
        person.shown.volume = volume;
        person.volume_known = true;
        call.line->set_volume(peer, volume);
    }));
    if (changed.account)
        TRY(state.store->write([&](sqlite::Connection& db) { return keep(db, *changed.account, volume); }));
    state.emit(events::CallChanged{changed.call});
    return {};
}

Result<> set_sound_volume(MessengerState& state, const std::string& peer, float volume) {
    volume = std::clamp(volume, 0.0F, 1.0F);
    const auto changed = TRY(change(state, peer, [&](OwnCall& call, Participant& person) {
        person.shown.sound_volume = volume;
        call.line->set_sound_volume(peer, volume);
    }));
    state.emit(events::CallChanged{changed.call});
    return {};
}

} // namespace velmo::calls
