#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/sending.h"

/// The user's own name, status and account.
namespace velmo {
namespace {

constexpr std::size_t longest_name = 64;
constexpr auto deletion_takes = std::chrono::seconds(10);

Result<> set_name(MessengerState& state, const std::string& text) {
    auto profile = state.envelope(EnvelopeType::Profile);
    profile.name = text::clip(text::trim(text), longest_name);
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, "name", bytes_of(*profile.name)));
        const auto contacts = TRY(db.all<std::string>("SELECT account FROM contact WHERE state = 'active'"));
        TRY(queue_envelope(db, contacts, profile));
        return {};
    }));
    state.emit(events::MyNameChanged{});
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

awaitable<void> delete_account(std::shared_ptr<MessengerState> state, Operation<>::Promise promise) {
    // Only an answer without an error says that the account is gone.
    auto reply = co_await state->net.request({{"t", "delete"}}, deletion_takes);
    if (!reply) {
        promise.finish(std::unexpected(error_of(reply.error())));
        co_return;
    }
    state->stop();
    promise.finish({});
}

} // namespace

Operation<> Messenger::set_name(std::string name) {
    return in_turn(*m_state, velmo::set_name, std::move(name));
}
Operation<> Messenger::set_status(MyStatus status) {
    return at_once(*m_state, velmo::set_status, std::move(status));
}
Operation<> Messenger::set_idle(bool idle) { return at_once(*m_state, velmo::set_idle, idle); }
Operation<> Messenger::delete_account() {
    Operation<>::Promise promise;
    auto operation = promise.operation();
    m_state->spawn(velmo::delete_account(m_state, std::move(promise)));
    return operation;
}

} // namespace velmo
