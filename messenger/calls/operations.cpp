#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/calls/call_files.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/crossing.h"
#include "messenger/calls/ringing.h"
#include "messenger/calls/server_rooms.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/sending.h"
#include "messenger/limits.h"

/// What the user does with calls.
namespace velmo {
namespace calls {
namespace {

using Reason = events::CallEnded::Reason;

struct Called {
    std::vector<AccountId> people;
    Envelope envelope;
    Room room;
};

/// The people being called, and what they are sent.
Result<Called> prepare(MessengerState& state, const std::string& conversation, operations::CallRoad road,
                       bool video) {
    auto people = TRY(state.store->read([&](sqlite::Connection& db) -> Result<std::vector<AccountId>> {
        const auto chat = TRY(ConversationRow::get(db, conversation));
        if (!chat)
            return std::unexpected(MessengerError::UnknownConversation);
        return TRY(recipients(db, *chat));
    }));
    if (people.empty())
        return std::unexpected(MessengerError::NotAllowed);
    auto room = Room::generate(road == operations::CallRoad::Server);
    auto envelope = state.envelope(EnvelopeType::Call);
    envelope.conv = conversation;
    envelope.room = room.link();
    envelope.video = video;
    return Called{std::move(people), std::move(envelope), std::move(room)};
}

Result<> write_into_chat(MessengerState& state, const Envelope& call) {
    MessageRow message;
    message.id = call.id;
    message.conv = *call.conv;
    message.ts = call.ts;
    message.type = MessageKind::Call;
    message.text = *call.video ? "Video call" : "Voice call";
    message.status = MessageStatus::Sent;
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(message.insert(db));
        if (TRY(db.run("UPDATE conversation SET preview = ?, lastTs = max(lastTs, ?) WHERE id = ?",
                       message.text, message.ts, message.conv)) == 0)
            return std::unexpected(MessengerError::UnknownConversation);
        return {};
    }));
    state.emit(events::MessagesChanged{message.conv});
    state.emit(events::ConversationChanged{message.conv});
    return {};
}

awaitable<void> give_up_later(std::shared_ptr<MessengerState> state, std::string call) {
    asio::steady_timer timer(state->executor, state->calls->patience.for_answer);
    co_await timer.async_wait(use_awaitable);
    const auto unanswered = state->calls->with([&](Table& table) -> std::optional<std::uint64_t> {
        const auto* current = table.current.get();
        return current && current->shown.id == call && !current->shown.connected_at
                   ? std::optional(current->serial)
                   : std::nullopt;
    });
    if (unanswered)
        end(*state, {Reason::NoAnswer}, unanswered);
}

awaitable<Result<>> start_call(std::shared_ptr<MessengerState> state, std::string conversation,
                               operations::CallRoad road, bool video) {
    const auto turn = co_await state->calls->entering.lock();
    if (is_busy(*state))
        co_return std::unexpected(MessengerError::InCall);
    auto called = prepare(*state, conversation, road, video);
    if (!called)
        co_return std::unexpected(called.error());
    const bool hosts = called->room.server;
    if (hosts)
        if (const auto opened = co_await open_room(state, called->room); !opened)
            co_return opened;
    channels::leave(*state);
    refuse_ringing(*state, conversation);
    const auto& id = called->envelope.id;
    const auto started = co_await start(state, {.id = id,
                                                .room = std::move(called->room),
                                                .conversation = conversation,
                                                .caller = state->account(),
                                                .video = video,
                                                .outgoing = true,
                                                .host = hosts});
    if (!started)
        co_return started;
    if (const auto written = write_into_chat(*state, called->envelope); !written) {
        end(*state, {Reason::Withdrawn});
        co_return written;
    }
    // They may have called the user just before.
    if (co_await meet_caller(state))
        co_return Result<>();
    ring(*state, called->people, called->envelope);
    state->emit(events::CallStarted{id, conversation});
    state->spawn(give_up_later(state, id));
    co_return Result<>();
}

awaitable<Result<>> answer_call(std::shared_ptr<MessengerState> state, std::string call) {
    const auto turn = co_await state->calls->entering.lock();
    if (is_busy(*state))
        co_return std::unexpected(MessengerError::InCall);
    const auto offer = take_ringing(*state, call);
    if (!offer)
        co_return std::unexpected(MessengerError::NoCall);
    const auto entered = co_await enter(state, *offer);
    if (!entered)
        ring_on(*state, *offer);
    co_return entered;
}

Result<> decline_call(MessengerState& state, const std::string& call) {
    const auto offer = take_ringing(state, call);
    if (!offer)
        return std::unexpected(MessengerError::NoCall);
    tell_end(state, {.call = call, .conversation = offer->conversation, .reason = "declined"});
    state.emit(events::CallEnded{call, Reason::Declined, {}});
    return {};
}

awaitable<Result<>> join_call(std::shared_ptr<MessengerState> state, std::string conversation) {
    const auto turn = co_await state->calls->entering.lock();
    if (is_busy(*state))
        co_return std::unexpected(MessengerError::InCall);
    if (people_of(*state, conversation).empty()) // the user has left the group
        co_return std::unexpected(MessengerError::NotAllowed);
    auto offer = state->calls->with([&](Table& table) -> std::optional<Offer> {
        const auto found = table.of_groups.find(conversation);
        if (found == table.of_groups.end())
            return std::nullopt;
        if (table.ringing && table.ringing->id == found->second.id)
            table.ringing.reset();
        return found->second;
    });
    if (!offer)
        co_return std::unexpected(MessengerError::NoCall);
    refuse_ringing(*state); // the user couldn't answer it while they are in this call
    co_return co_await enter(state, std::move(*offer));
}

Result<> leave_call(MessengerState& state) {
    return leave(state) ? Result<>() : std::unexpected(MessengerError::NoCall);
}

awaitable<Result<>> join_channel(std::shared_ptr<MessengerState> state, std::string group) {
    const auto turn = co_await state->calls->entering.lock();
    co_return co_await channels::join(state, std::move(group));
}

Result<> leave_channel(MessengerState& state) {
    channels::leave(state);
    return {};
}

/// A message that is too large would close the data channel and end the call, and a single letter can carry
/// any number of marks.
Result<> write(MessengerState& state, const std::string& text) {
    constexpr std::size_t most_bytes = 200'000;
    const auto clipped = text::clip(text, longest_text);
    if (clipped.size() > most_bytes)
        return std::unexpected(MessengerError::TooBig);
    return state.calls->with([&](Table& table) -> Result<> {
        if (!table.current)
            return std::unexpected(MessengerError::NoCall);
        if (table.current->room.server)
            return std::unexpected(
                MessengerError(MessengerError::Unsupported, "server calls carry no texts"));
        table.current->line->write(clipped);
        return {};
    });
}

/// Joins a call that doesn't belong to a chat, and returns its id.
awaitable<Result<std::string>> enter_by_link(std::shared_ptr<MessengerState> state, Start call) {
    call.id = new_message_id();
    const auto id = call.id;
    refuse_ringing(*state);
    channels::leave(*state);
    if (const auto started = co_await start(state, std::move(call)); !started)
        co_return std::unexpected(started.error());
    co_return id;
}

awaitable<Result<std::string>> start_link_call(std::shared_ptr<MessengerState> state, bool video) {
    const auto turn = co_await state->calls->entering.lock();
    if (is_busy(*state))
        co_return std::unexpected(MessengerError::InCall);
    auto room = Room::generate(true);
    if (const auto opened = co_await open_room(state, room); !opened)
        co_return std::unexpected(opened.error());
    auto link = room.url(state->host);
    auto started = co_await enter_by_link(
        state, {.id = {}, .room = std::move(room), .video = video, .outgoing = true, .host = true});
    if (started)
        state->calls->with(
            [&](Table& table) { table.links.push_back({std::move(link), *started, now_ms(), video}); });
    co_return started;
}

awaitable<Result<std::string>> join_link_call(std::shared_ptr<MessengerState> state, std::string link) {
    const auto turn = co_await state->calls->entering.lock();
    auto room = parse_room_link(link);
    if (!room)
        co_return std::unexpected(MessengerError::BadLink);
    if (is_busy(*state)) // Failing to join must not lose the call that is ringing.
        co_return std::unexpected(MessengerError::InCall);
    co_return co_await enter_by_link(state, {.id = {}, .room = std::move(*room)});
}

Result<> lock_call(MessengerState& state, bool locked) {
    return as_host(state, [&](rtc::OngoingCall& call) { call.lock(locked); });
}
Result<> remove_from_call(MessengerState& state, const std::string& peer) {
    return as_host(state, [&](rtc::OngoingCall& call) { call.remove(peer); });
}
Result<> end_for_everyone(MessengerState& state) {
    return as_host(state, [](rtc::OngoingCall& call) { call.end_for_everyone(); });
}

} // namespace
} // namespace calls

namespace operations {

Operation<> start_call(Messenger& messenger, std::string conversation, CallRoad road, bool video) {
    return in_own_time(messenger.state(), calls::start_call, std::move(conversation), road, video);
}
Operation<> answer_call(Messenger& messenger, std::string call) {
    return in_own_time(messenger.state(), calls::answer_call, std::move(call));
}
Operation<> decline_call(Messenger& messenger, std::string call) {
    return at_once(messenger.state(), calls::decline_call, std::move(call));
}
Operation<> join_call(Messenger& messenger, std::string conversation) {
    return in_own_time(messenger.state(), calls::join_call, std::move(conversation));
}
Operation<std::string> start_link_call(Messenger& messenger, bool video) {
    return in_own_time(messenger.state(), calls::start_link_call, video);
}
Operation<std::string> join_link_call(Messenger& messenger, std::string link) {
    return in_own_time(messenger.state(), calls::join_link_call, std::move(link));
}
Operation<> leave_call(Messenger& messenger) { return at_once(messenger.state(), calls::leave_call); }

Operation<> join_voice_channel(Messenger& messenger, std::string group) {
    return in_own_time(messenger.state(), calls::join_channel, std::move(group));
}
Operation<> leave_voice_channel(Messenger& messenger) {
    return at_once(messenger.state(), calls::leave_channel);
}

Operation<> write_in_call(Messenger& messenger, std::string text) {
    auto& state = messenger.state();
    return operate(state, state.calls->turns, calls::write, std::move(text));
}
Operation<> send_call_file(Messenger& messenger, std::filesystem::path file) {
    auto& state = messenger.state();
    return in_own_time_on(state, state.calls->turns, calls::send, std::move(file));
}
Operation<std::filesystem::path> save_call_file(Messenger& messenger, std::string file,
                                                std::optional<std::filesystem::path> folder) {
    return in_own_time(messenger.state(), calls::save, std::move(file), std::move(folder));
}

Operation<> lock_call(Messenger& messenger, bool locked) {
    return at_once(messenger.state(), calls::lock_call, locked);
}
Operation<> remove_from_call(Messenger& messenger, std::string peer) {
    return at_once(messenger.state(), calls::remove_from_call, std::move(peer));
}
Operation<> end_call_for_everyone(Messenger& messenger) {
    return at_once(messenger.state(), calls::end_for_everyone);
}

} // namespace operations
} // namespace velmo
