#include "messenger/calls/channels.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/quality.h"
#include "messenger/calls/session.h"
#include "messenger/calls/volumes.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/settings.h"
#include "platform/sound/microphone.h"

/// What people in a call see and hear, as the window reads and steers it.
namespace velmo {
namespace calls {
namespace {

constexpr std::string_view microphone_setting = "call_input";
constexpr std::string_view speaker_setting = "call_output";
constexpr std::string_view camera_setting = "call_camera";

std::shared_ptr<OwnMedia> own_media(MessengerState& state) {
    return state.calls->with(
        [](Table& table) { return table.current ? table.current->media : std::shared_ptr<OwnMedia>(); });
}

/// The switch of the channel counts also while nobody else is there, and for every room of it.
bool set_channel_microphone(MessengerState& state, bool on) {
    struct Channel {
        std::string group;
        bool changed;
    };
    const auto channel = state.voice_channels->with([&](ChannelTable& table) -> std::optional<Channel> {
        if (!table.own)
            return std::nullopt;
        return Channel{table.own->group, std::exchange(table.own->muted, !on) == on};
    });
    if (channel && channel->changed)
        state.emit(events::VoiceChannelChanged{channel->group});
    return channel.has_value();
}

Result<> set_microphone(MessengerState& state, bool on) {
    const bool in_channel = set_channel_microphone(state, on);
    if (const auto media = own_media(state))
        media->tracks.microphone->set_on(on);
    const auto change = state.calls->with([&](Table& table) -> std::optional<events::MicChanged> {
        if (!table.current)
            return std::nullopt;
        table.current->line->set_microphone(on);
        return events::MicChanged{table.current->shown.id, table.current->shown.own_peer, !on};
    });
    if (!change)
        return in_channel ? Result<>() : std::unexpected(MessengerError::NoCall);
    state.emit(*change);
    state.emit(events::CallChanged{change->call});
    return {};
}

awaitable<Result<>> set_camera(std::shared_ptr<MessengerState> state, bool on) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    if (on) {
        if (const auto started = co_await media->start_camera(); !started)
            co_return started;
    } else {
        co_await media->stop(Medium::Camera);
    }
    tell_changed(*state, media, Medium::Camera);
    co_return Result<>();
}

awaitable<Result<>> share_screen(std::shared_ptr<MessengerState> state, std::string source,
                                 std::optional<ScreenQuality> quality) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    if (quality) {
        const auto kept =
            state->store->write([&](sqlite::Connection& db) { return keep_screen_quality(db, *quality); });
        if (!kept)
            co_return std::unexpected(MessengerError(kept.error()));
    }
    if (const auto started = co_await media->start_screen(source, screen_quality(*state)); !started)
        co_return started;
    state->calls->with([&](Table& table) {
        if (table.current && table.current->media == media)
            table.current->shown.shared_screen = source;
    });
    tell_changed(*state, media, Medium::Screen);
    co_return Result<>();
}

awaitable<Result<>> stop_sharing(std::shared_ptr<MessengerState> state, Medium medium) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    if (!media->is_on(medium))
        co_return Result<>();
    co_await media->stop(medium);
    tell_changed(*state, media, medium);
    co_return Result<>();
}

awaitable<Result<>> share_sound(std::shared_ptr<MessengerState> state, std::optional<std::uint32_t>) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    if (const auto started = co_await media->start_sound(); !started)
        co_return started;
    tell_changed(*state, media, Medium::Sound, "Test tone");
    co_return Result<>();
}

Result<> watch(MessengerState& state, const std::string& peer, bool on) {
    return state.calls->with([&](Table& table) -> Result<> {
        if (!table.current)
            return std::unexpected(MessengerError::NoCall);
        table.current->line->watch(peer, on);
        return {};
    });
}

Result<> choose(MessengerState& state, const std::string& setting, const std::optional<std::string>& id) {
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, setting, bytes_of(id.value_or(std::string()))));
        return {};
    }));
    return {};
}

awaitable<Result<CallDevices>> devices(std::shared_ptr<MessengerState> state) {
    const auto chosen = [&](std::string_view setting) {
        auto id = settings::text(*state, setting);
        return id.empty() ? std::nullopt : std::optional(std::move(id));
    };
    co_return CallDevices{.microphones = {},
                          .speakers = {},
                          .cameras = {},
                          .microphone = chosen(microphone_setting),
                          .speaker = chosen(speaker_setting),
                          .camera = chosen(camera_setting)};
}

awaitable<Result<std::vector<ScreenSource>>> sources(std::shared_ptr<MessengerState>, bool) {
    std::vector<ScreenSource> found;
    if (test_tone())
        found.push_back({.id = "test:pattern", .title = "Test pattern"});
    co_return found;
}

awaitable<Result<std::vector<SoundApp>>> apps(std::shared_ptr<MessengerState>) {
    co_return std::vector<SoundApp>();
}

awaitable<Result<std::map<std::string, PeerStats>>> stats(std::shared_ptr<MessengerState> state) {
    auto answer =
        state->calls->with([](Table& table) -> std::optional<awaitable<std::map<std::string, PeerStats>>> {
            return table.current ? std::optional(table.current->line->stats()) : std::nullopt;
        });
    co_return answer ? co_await std::move(*answer) : std::map<std::string, PeerStats>();
}

} // namespace
} // namespace calls

namespace views {

std::shared_ptr<CallVideo> call_video(const Messenger& messenger, std::string_view peer, VideoKind kind) {
    return messenger.state().calls->with([&](calls::Table& table) -> std::shared_ptr<CallVideo> {
        const auto* call = table.current.get();
        if (!call)
            return nullptr;
        if (peer != call->shown.own_peer)
            return call->line->video(peer, kind);
        const auto& own = kind == VideoKind::Camera ? call->media->tracks.camera : call->media->tracks.screen;
        return own->is_on() ? own->preview() : nullptr;
    });
}

Operation<CallDevices> call_devices(const Messenger& messenger) {
    return in_own_time(messenger.state(), calls::devices);
}
Operation<std::vector<ScreenSource>> screen_sources(const Messenger& messenger, bool with_pictures) {
    return in_own_time(messenger.state(), calls::sources, with_pictures);
}
Operation<std::vector<SoundApp>> sound_apps(const Messenger& messenger) {
    return in_own_time(messenger.state(), calls::apps);
}
ScreenQuality screen_quality(const Messenger& messenger) { return calls::screen_quality(messenger.state()); }
Operation<std::map<std::string, PeerStats>> call_stats(const Messenger& messenger) {
    return in_own_time(messenger.state(), calls::stats);
}

} // namespace views

namespace operations {
namespace {

/// What the user does with the media of a call happens in their order.
template <class Body, class... Arguments>
auto in_call_turn(Messenger& messenger, Body body, Arguments... arguments) {
    auto& state = messenger.state();
    return operate(state, state.calls->turns, std::move(body), std::move(arguments)...);
}
template <class Body, class... Arguments>
auto begin_in_call_turn(Messenger& messenger, Body body, Arguments... arguments) {
    auto& state = messenger.state();
    return in_own_time_on(state, state.calls->turns, std::move(body), std::move(arguments)...);
}

} // namespace

Operation<> set_microphone(Messenger& messenger, bool on) {
    return in_call_turn(messenger, calls::set_microphone, on);
}
Operation<> set_camera(Messenger& messenger, bool on) {
    return begin_in_call_turn(messenger, calls::set_camera, on);
}

Operation<> share_screen(Messenger& messenger, std::string source, std::optional<ScreenQuality> quality) {
    return begin_in_call_turn(messenger, calls::share_screen, std::move(source), quality);
}
Operation<> stop_sharing_screen(Messenger& messenger) {
    return begin_in_call_turn(messenger, calls::stop_sharing, calls::Medium::Screen);
}

Operation<> share_sound_of(Messenger& messenger, std::uint32_t process) {
    return begin_in_call_turn(messenger, calls::share_sound, std::optional(process));
}
Operation<> share_sound(Messenger& messenger) {
    return begin_in_call_turn(messenger, calls::share_sound, std::optional<std::uint32_t>());
}
Operation<> stop_sharing_sound(Messenger& messenger) {
    return begin_in_call_turn(messenger, calls::stop_sharing, calls::Medium::Sound);
}

Operation<> watch_screen(Messenger& messenger, std::string peer, bool on) {
    return in_call_turn(messenger, calls::watch, std::move(peer), on);
}
Operation<> set_volume(Messenger& messenger, std::string peer, float volume) {
    return in_call_turn(messenger, calls::set_volume, std::move(peer), volume);
}
Operation<> set_sound_volume(Messenger& messenger, std::string peer, float volume) {
    return in_call_turn(messenger, calls::set_sound_volume, std::move(peer), volume);
}

Operation<> choose_microphone(Messenger& messenger, std::optional<std::string> id) {
    return in_call_turn(messenger, calls::choose, std::string(calls::microphone_setting), std::move(id));
}
Operation<> choose_speaker(Messenger& messenger, std::optional<std::string> id) {
    return in_call_turn(messenger, calls::choose, std::string(calls::speaker_setting), std::move(id));
}
Operation<> choose_camera(Messenger& messenger, std::optional<std::string> id) {
    return in_call_turn(messenger, calls::choose, std::string(calls::camera_setting), std::move(id));
}

} // namespace operations
} // namespace velmo
