#include "messenger/calls/server_rooms.h"

#include "messenger/calls/ringing.h"
#include "messenger/calls/table.h"
#include "messenger/engine/state.h"
#include "rtc/signaling.h"

#include <ranges>

namespace velmo::calls {
namespace {

constexpr auto answer_within = std::chrono::seconds(15);

/// Whether the server has closed the room. Enters it for a moment if not, which nobody in the call notices.
awaitable<bool> is_closed(std::shared_ptr<MessengerState> state, Room room) {
    using Answer = asio::experimental::concurrent_channel<void(boost::system::error_code, bool)>;
    const auto answer = std::make_shared<Answer>(state->executor, 1); // keeps the first one
    const auto listener = [answer](const rtc::RoomEvent& event, std::size_t) {
        const auto* error = std::get_if<rtc::room_event::Error>(&event);
        const auto* now = std::get_if<rtc::room_event::State>(&event);
        if (!now || now->state != rtc::RoomState::Connecting)
            answer->try_send(boost::system::error_code(), error && error->code == "not_found");
    };
    const rtc::Signaling visit(state->executor, state->server, std::move(room), rtc::random_id(), listener,
                               {.media_server = true});
    co_return co_await answer->async_receive(use_awaitable);
}

/// For a while, the server holds the room for people who have lost their connection. After that, whoever is
/// there will say when they leave.
awaitable<void> withdraw_if_ended(std::shared_ptr<MessengerState> state, Offer offer) {
    for (int looks = 0; looks < 3; ++looks) {
        if (co_await is_closed(state, offer.room))
            co_return stop_offering(*state, offer.id);
        asio::steady_timer timer(state->executor, state->calls->patience.deserted);
        co_await timer.async_wait(use_awaitable);
    }
}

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

void withdraw_ended(MessengerState& state) {
    const auto offered = state.calls->with([](Table& table) {
        std::vector<Offer> calls;
        for (const auto& offer : table.of_groups | std::views::values)
            if (offer.room.server && !(table.current && table.current->shown.id == offer.id))
                calls.push_back(offer);
        return calls;
    });
    for (const auto& offer : offered)
        state.spawn(withdraw_if_ended(state.shared_from_this(), offer));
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
