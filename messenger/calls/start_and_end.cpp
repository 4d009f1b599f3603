#include "messenger/calls/start_and_end.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/calls/call_files.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/preferences.h"
#include "messenger/calls/reports.h"
#include "messenger/calls/ringing.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "net/room_signers.h"
#include "platform/sound/microphone.h"
#include "rtc/direct_call.h"
#include "rtc/server_call.h"

#include <boost/asio/use_future.hpp>

#include <algorithm>
#include <array>

namespace velmo::calls {
namespace {

rtc::CallListener listener_of(MessengerState& state, std::uint64_t serial) {
    return [weak = state.weak_from_this(), serial](rtc::CallReport report) {
        if (const auto shared = weak.lock())
            asio::post(shared->calls->reports, [shared, serial, report = std::move(report)]() mutable {
                take_report(*shared, serial, std::move(report));
            });
    };
}

std::unique_ptr<rtc::OngoingCall> open_server_line(MessengerState& state, const OwnCall& call,
                                                   const ScreenQuality& quality, std::string name) {
    rtc::ServerCallSetup setup{.server = state.server,
                               .room = call.room,
                               .media = call.media->tracks,
                               .quality = quality,
                               .name = std::move(name)};
    if (call.shown.host)
        setup.host = net::host_signer(state.identity, call.room.id);
    return rtc::join_server_call(state.executor, std::move(setup), listener_of(state, call.serial));
}

/// Calls of a secret account must not reveal whose it is.
std::unique_ptr<rtc::OngoingCall> open_line(MessengerState& state, const OwnCall& call,
                                            const ScreenQuality& quality, std::string name) {
    if (call.room.server)
        return open_server_line(state, call, quality, std::move(name));
    rtc::CallSetup setup{.server = state.server,
                         .room = call.room,
                         .media = call.media->tracks,
                         .quality = quality,
                         .files = *call.folder,
                         .workers = state.workers};
    if (state.profile != Messenger::Profile::Secret) {
        setup.identity = state.identity;
        setup.name = std::move(name);
        setup.sponsor = net::relay_signer(state.identity, call.room.id);
    }
    return rtc::join_direct_call(state.executor, std::move(setup), listener_of(state, call.serial));
}

Headset::Choice choice(MessengerState& state) {
    return {.microphone = chosen_device(state, DeviceKind::Microphone),
            .speaker = chosen_device(state, DeviceKind::Speaker)};
}

std::vector<std::string> names_of(const std::vector<SoundDevice>& devices) {
    std::vector<std::string> names;
    names.reserve(devices.size());
    for (const auto& device : devices)
        names.push_back(device.name);
    return names;
}

/// Runs for as long as the call lasts.
awaitable<void> follow_devices(std::shared_ptr<MessengerState> state, std::shared_ptr<Headset> headset,
                               std::string call) {
    bool lacked_microphone = false;
    do {
        if (const auto devices = co_await headset->follow(choice(*state)))
            state->emit(
                events::CallEngineReport{names_of(devices->microphones), names_of(devices->speakers)});
        const bool lacks_microphone = headset->lacks_microphone();
        if (std::exchange(lacked_microphone, lacks_microphone) != lacks_microphone)
            state->emit(events::CallChanged{call});
    } while (co_await headset->wait());
}

} // namespace

awaitable<Result<>> start(std::shared_ptr<MessengerState> state, Start start) {
    // The program's first call creates the library that carries calls.
    const auto media = co_await on(
        state->workers, [&] { return std::make_shared<OwnMedia>(state->executor, state->workers); });
    const auto tone = test_tone();
    if (!tone)
        if (const auto opened = co_await media->headset->open(choice(*state)); !opened)
            co_return std::unexpected(MessengerError(MessengerError::Failed, "webrtc: " + opened.error()));
    media->tracks.microphone->set_on(!start.muted);

    auto call = std::make_unique<OwnCall>();
    call->shown = {.id = start.id,
                   .conversation = std::move(start.conversation),
                   .voice_channel = std::move(start.voice_channel),
                   .link = start.room.url(state->host),
                   .started_at = now_ms(),
                   .outgoing = start.outgoing,
                   .video = start.video,
                   .server = start.room.server,
                   .host = start.host,
                   .own_peer = {}};
    call->serial = state->calls->next_serial();
    call->folder = make_folder(*state, start.room);
    call->room = std::move(start.room);
    call->caller = std::move(start.caller);
    call->since = start.since.value_or(call->shown.started_at);
    call->media = media;
    const auto quality = screen_quality(*state);
    auto name = settings::text(*state, "name");
    // The line exists before anybody can end the call, so nobody stays in a room that they have left.
    const auto serial = call->serial;
    const auto conversation = call->shown.conversation;
    const bool is_in = state->calls->with([&](Table& table) {
        if (table.current)
            return false;
        call->line = open_line(*state, *call, quality, std::move(name));
        table.current = std::move(call);
        return true;
    });
    if (!is_in) {
        media->close();
        co_return std::unexpected(MessengerError::InCall);
    }
    if (tone)
        media->play_test_tone(*tone);
    else
        state->spawn(follow_devices(state, media->headset, start.id));
    state->emit(events::CallChanged{start.id});
    if (conversation && !start.outgoing && is_over(*state, start.id, *conversation))
        end(*state, {events::CallEnded::Reason::Ended}, serial);
    co_return Result<>();
}

namespace {

/// Whether it may still be ringing for somebody, or would start to when they come online. In a group, that is
/// possible even after others have answered.
bool may_ring(MessengerState& state, const Call& call) {
    const std::chrono::milliseconds age(now_ms() - call.started_at);
    return !call.connected_at ||
           (conversation_kind(*call.conversation) == ChatKind::Group && age < state.calls->patience.ringing);
}

/// The server's reasons that mean that a call is over for everybody.
constexpr std::array<std::string_view, 4> final_words{"not_found", "ended", "host_gone", "traffic"};

/// Tells the others in the chat that the user has left the call. When its caller leaves, nobody can join it
/// any more but those who have been in it, and when the last person in a group's call does, nobody at all.
void leave_chat_call(MessengerState& state, const OwnCall& call, std::string_view word) {
    const auto& shown = call.shown;
    const bool is_group = conversation_kind(*shown.conversation) == ChatKind::Group;
    if (is_group && word == "disconnected") // only the user's own connection was lost
        return offer_return(state, call);
    const bool own = call.caller == state.account(); // perhaps they started it before a restart
    const bool was_last = shown.connected_at && !call.anybody_present();
    const bool is_over = was_last || std::ranges::count(final_words, word) > 0;
    // Whoever started a group's call may have left it and come back: they must hear when they are alone.
    if (own || !call.ended_elsewhere || is_group)
        tell_end(state, {.call = shown.id,
                         .conversation = *shown.conversation,
                         .reason = is_group && is_over ? "over" : "ended",
                         .may_ring = shown.outgoing && may_ring(state, shown)});
    // Without its host, a call on the server ends.
    if (is_group && !shown.server && call.anybody_present())
        offer_return(state, call);
    else if (own || is_over)
        stop_offering(state, shown.id);
}

} // namespace

std::optional<std::string> end(MessengerState& state, Ending ending, std::optional<std::uint64_t> serial) {
    auto call = state.calls->with([&](Table& table) -> std::unique_ptr<OwnCall> {
        if (!table.current || (serial && table.current->serial != *serial))
            return nullptr;
        table.ended = table.current->shown;
        table.ended->link.clear(); // it would let others in
        return std::move(table.current);
    });
    if (!call)
        return std::nullopt;
    call->line.reset();
    call->media->close();

    const auto& shown = call->shown;
    if (shown.conversation && !shown.voice_channel)
        leave_chat_call(state, *call, ending.word);
    const bool refused = ending.reason == events::CallEnded::Reason::Refused;
    state.emit(events::CallEnded{shown.id, ending.reason, std::move(ending.word)});
    // Somebody else was faster to take the last place.
    if (refused && shown.voice_channel)
        channels::leave(state);
    return shown.id;
}

bool leave(MessengerState& state) {
    const auto has_channel =
        state.voice_channels->with([](ChannelTable& table) { return table.own.has_value(); });
    if (has_channel)
        channels::leave(state);
    return end(state, {events::CallEnded::Reason::Left}) || has_channel;
}

std::future<void> leave_for_good(const std::shared_ptr<MessengerState>& state) {
    const auto conversation = state->calls->with([](Table& table) {
        return table.current && !table.current->shown.voice_channel ? table.current->shown.conversation
                                                                    : std::nullopt;
    });
    leave(*state);
    // The server answers requests in order, so once this one is answered, everybody has been told.
    static constexpr auto hear_back = [](std::shared_ptr<MessengerState> state,
                                         std::vector<AccountId> people) -> awaitable<void> {
        if (!people.empty())
            co_await send_and_wait(state, people.front(), state->envelope(EnvelopeType::CallEnd));
    };
    return asio::co_spawn(
        state->executor,
        hear_back(state, conversation ? people_of(*state, *conversation) : std::vector<AccountId>()),
        asio::use_future);
}

bool is_busy(MessengerState& state) {
    return state.calls->with(
        [](Table& table) { return table.current && !table.current->shown.voice_channel; });
}

bool switch_microphone(MessengerState& state, bool on) {
    const auto media = state.calls->with(
        [](Table& table) { return table.current ? table.current->media : std::shared_ptr<OwnMedia>(); });
    if (!media)
        return false;
    // This waits for the library, so don't do it while the table is locked.
    media->tracks.microphone->set_on(on);
    media->headset->look_again();
    const auto change = state.calls->with([&](Table& table) -> std::optional<events::MicChanged> {
        if (!table.current || table.current->media != media)
            return std::nullopt;
        table.current->line->set_microphone(on);
        return events::MicChanged{{table.current->shown.own_peer, on}, table.current->shown.id};
    });
    if (!change)
        return false;
    state.emit(*change);
    state.emit(events::CallChanged{change->call});
    return true;
}

void tell_changed(MessengerState& state, const std::shared_ptr<OwnMedia>& media, Medium medium,
                  std::optional<std::string> app) {
    const auto quality = screen_quality(state);
    const auto change = state.calls->with([&](Table& table) -> std::optional<events::MediaChanged> {
        auto* call = table.current.get();
        if (!call || call->media != media)
            return std::nullopt;
        if (medium == Medium::Camera)
            call->line->camera_changed();
        else if (medium == Medium::Screen)
            call->line->screen_changed(quality);
        else {
            call->shown.sound_app = app;
            call->line->share_sound(media->shared_sound(), std::move(app));
        }
        return events::MediaChanged{{call->shown.own_peer,
                                     medium == Medium::Screen ? VideoKind::Screen : VideoKind::Camera,
                                     media->is_on(medium)},
                                    call->shown.id};
    });
    if (!change)
        return;
    if (medium != Medium::Sound)
        state.emit(*change);
    state.emit(events::CallChanged{change->call});
}

} // namespace velmo::calls
