#include "messenger/calls/server_rooms.h"

#include "messenger/calls/table.h"
#include "messenger/engine/state.h"

namespace velmo::calls {
namespace {

constexpr auto answer_within = std::chrono::seconds(15);

} // namespace

awaitable<Result<>> open_room(std::shared_ptr<MessengerState> state, Room room) {
    const auto nonce = state->net.session_nonce();
    if (!nonce)
        co_return std::unexpected(MessengerError::Offline);
    const auto proof = sign_join(room, *nonce);
    const auto reply = co_await state->net.request(
        {{"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}}, answer_within);
    if (reply)
        co_return Result<>();
    if (const auto& code = reply.error().code; !code.empty())
        co_return std::unexpected(MessengerError(MessengerError::Server, code));
    co_return std::unexpected(MessengerError::Offline);
}

Result<> as_host(MessengerState& state, const std::function<void(rtc::OngoingCall&)>& work) {
    return state.calls->with([&](Table& table) -> Result<> {
        if (!table.current)
            return std::unexpected(MessengerError::NoCall);
        if (!table.current->room.server || !table.current->shown.host)
            return std::unexpected(MessengerError::NotAllowed);
        work(*table.current->line);
        return {};
    });
}

} // namespace velmo::calls
