#include "messenger/own_account.h"

#include "core/envelope.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/sending.h"
#include "messenger/limits.h"
#include "messenger/photos.h"
#include "messenger/records/names.h"
#include "messenger/records/photo_data.h"

#include <set>

/// The user's own name, status and account.
namespace velmo {
namespace {

constexpr auto deletion_takes = std::chrono::seconds(10);

/// Withdraws photos that haven't been sent yet, because they carry the old name. Returns who they were for.
sqlite::Result<std::set<AccountId>> take_back_photos(sqlite::Connection& db) {
    const auto accounts = TRY(db.all<std::string>(R"(DELETE FROM outbox WHERE msgId IS NULL
        AND CAST(envelope AS TEXT) ->> 'type' = 'profile' AND CAST(envelope AS TEXT) ->> 'conv' IS NULL
        AND CAST(envelope AS TEXT) ->> 'photo' IS NOT NULL RETURNING "to")"));
    return std::set<AccountId>(accounts.begin(), accounts.end());
}

Result<> set_name(MessengerState& state, const std::string& text) {
    auto profile = state.envelope(EnvelopeType::Profile);
    profile.name = names::cleaned(text, longest_name);
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, "name", bytes_of(*profile.name)));
        const auto contacts = TRY(db.all<std::string>("SELECT account FROM contact WHERE state = 'active'"));
        const auto lack_photo = TRY(take_back_photos(db));
        TRY(queue_envelope(db, contacts, profile));
        // Sent after the name, because it may be too large for people who are offline.
        if (!lack_photo.empty())
            TRY(profile::queue(state, db, {lack_photo.begin(), lack_photo.end()}));
        return {};
    }));
    state.emit(events::MyNameChanged{});
    state.wake_outbox();
    return {};
}

Result<> set_photo(MessengerState& state, const std::optional<Bytes>& photo) {
    if (photo && !photos::is_usable(*photo))
        return std::unexpected(MessengerError::NotAPhoto);
    const auto id = photo ? photos::id_of(*photo) : std::string();
    if (id == settings::text(state, "photoId"))
        return {};
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        if (photo)
            TRY(Store::set_meta(db, "photo", *photo));
        else
            TRY(db.run("DELETE FROM meta WHERE key = 'photo'"));
        TRY(Store::set_meta(db, "photoId", bytes_of(id)));
        TRY(profile::queue(state, db, TRY(profile::audience(state, db))));
        return {};
    }));
    state.emit(events::PhotoChanged{state.account()});
    state.wake_outbox();
    return {};
}

Result<> set_status(MessengerState& state, const MyStatus& status) {
    TRY(status::store(state, status));
    status::announce(state);
    return {};
}

Result<> set_idle(MessengerState& state, bool idle) {
    if (state.presence.set_idle(idle))
        status::announce(state);
    return {};
}

MessengerError error_of(const RequestError& error) {
    switch (error.kind) {
    case RequestError::Kind::Offline:
        return MessengerError::Offline;
    case RequestError::Kind::Server:
        return {MessengerError::Server, error.code};
    case RequestError::Kind::TimedOut:
        break;
    }
    return {MessengerError::Failed, error.message()};
}

awaitable<Result<>> delete_account(std::shared_ptr<MessengerState> state) {
    // The account is only gone if the server answers without an error.
    auto reply = co_await state->net.request({{"t", "delete"}}, deletion_takes);
    if (!reply)
        co_return std::unexpected(error_of(reply.error()));
    state->stop();
    std::ignore = state->store->write(
        [](sqlite::Connection& db) { return Store::set_meta(db, deleted_account, bytes_of("1")); });
    co_return Result<>();
}

} // namespace

bool views::is_deleted(const Messenger& messenger) {
    return !settings::text(messenger.state(), deleted_account).empty();
}

Operation<> operations::set_name(Messenger& messenger, std::string name) {
    return in_turn(messenger.state(), velmo::set_name, std::move(name));
}
Operation<> operations::set_photo(Messenger& messenger, std::optional<Bytes> photo) {
    return in_turn(messenger.state(), velmo::set_photo, std::move(photo));
}
Operation<> operations::set_status(Messenger& messenger, MyStatus status) {
    return at_once(messenger.state(), velmo::set_status, std::move(status));
}
Operation<> operations::set_idle(Messenger& messenger, bool idle) {
    return at_once(messenger.state(), velmo::set_idle, idle);
}
Operation<> operations::delete_account(Messenger& messenger) {
    return in_own_time(messenger.state(), velmo::delete_account);
}

} // namespace velmo
