#include "core/log.h"
#include "core/text.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/own_media.h"
#include "messenger/calls/preferences.h"
#include "messenger/calls/start_and_end.h"
#include "messenger/calls/volumes.h"
#include "messenger/engine/operate.h"
#include "platform/processes.h"
#include "platform/sound/microphone.h"
#include "rtc/cameras.h"
#include "rtc/screens.h"

#include <algorithm>
#include <unistd.h>

/// What people see and hear in a call, as read and controlled by the window.
namespace velmo {
namespace calls {
namespace {

std::shared_ptr<OwnMedia> own_media(MessengerState& state) {
    return state.calls->with(
        [](Table& table) { return table.current ? table.current->media : std::shared_ptr<OwnMedia>(); });
}

/// The channel's microphone switch also applies while nobody else is there, and to every room of the channel.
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
    const bool in_call = switch_microphone(state, on);
    return in_channel || in_call ? Result<>() : std::unexpected(MessengerError::NoCall);
}

awaitable<Result<>> set_camera(std::shared_ptr<MessengerState> state, bool on) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    const bool was_on = media->is_on(Medium::Camera);
    Result<> started;
    if (on)
        started = co_await media->start_camera(chosen_device(*state, DeviceKind::Camera));
    else
        co_await media->stop(Medium::Camera);
    if (started || was_on) // a failed attempt to switch cameras also stops the previous one
        tell_changed(*state, media, Medium::Camera);
    co_return started;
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
    const bool is_shown = state->calls->with([&](Table& table) {
        return table.current && table.current->media == media && media->is_on(Medium::Screen) &&
               table.current->shown.shared_screen == source;
    });
    // Otherwise Wayland desktops would ask again what to share.
    const bool adapts = quality && is_shown && media->tracks.screen->adapt(*quality);
    if (!adapts) {
        const auto started = co_await media->start_screen(source, screen_quality(*state));
        if (!started)
            co_return std::unexpected(started.error());
        if (!*started)
            co_return Result<>();
        state->calls->with([&](Table& table) {
            if (table.current && table.current->media == media)
                table.current->shown.shared_screen = source;
        });
    }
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

/// The part of the PC's sound that the user shares.
struct SharedSound {
    std::function<bool(std::uint32_t process)> is_wanted;
    std::optional<std::string> app{};
};

SharedSound sound_of(std::uint32_t process, std::string name) {
    return {[process](std::uint32_t other) { return belongs_to(other, process); },
            name.empty() ? std::nullopt : std::optional(std::move(name))};
}

SharedSound sound_of_program(std::uint32_t process) {
    const auto programs = call_sound().programs({}).value_or(std::vector<SoundProgram>());
    const auto found = std::ranges::find(programs, process, &SoundProgram::process);
    return sound_of(process, found == programs.end() ? std::string() : found->name);
}

/// The sound of the program whose window is shared; otherwise everything except velmo's own. Somebody who
/// wants to share one program must never share everything they are listening to.
Result<SharedSound> sound_beside(const std::optional<std::string>& screen) {
    if (screen && screen->starts_with("window:")) {
        const auto owner = rtc::process_of_window(*screen);
        if (const auto program = owner ? program_of(*owner) : std::filesystem::path(); !program.empty())
            return sound_of(*owner, program.stem());
        return std::unexpected(
            MessengerError(MessengerError::Unsupported, "the window doesn't say whose it is"));
    }
    const auto own = static_cast<std::uint32_t>(::getpid());
    return SharedSound{[own](std::uint32_t other) { return !belongs_to(other, own); }};
}

awaitable<Result<>> share_sound(std::shared_ptr<MessengerState> state, std::optional<std::uint32_t> process) {
    const auto media = own_media(*state);
    if (!media)
        co_return std::unexpected(MessengerError::NoCall);
    SharedSound shared{.is_wanted = {}, .app = "Test tone"};
    if (!test_tone()) {
        const auto screen = state->calls->with([&](Table& table) {
            return table.current && media->is_on(Medium::Screen) ? table.current->shown.shared_screen
                                                                 : std::nullopt;
        });
        auto found = co_await on(state->workers, [&]() -> Result<SharedSound> {
            return process ? sound_of_program(*process) : sound_beside(screen);
        });
        if (!found)
            co_return std::unexpected(found.error());
        shared = std::move(*found);
    }
    if (const auto started = co_await media->start_sound(std::move(shared.is_wanted)); !started)
        co_return started;
    tell_changed(*state, media, Medium::Sound, std::move(shared.app));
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

/// If the camera is on, it switches to the new one.
awaitable<Result<>> choose(std::shared_ptr<MessengerState> state, DeviceKind kind,
                           std::optional<std::string> id) {
    if (const auto chosen = choose_device(*state, kind, id); !chosen)
        co_return chosen;
    const auto media = own_media(*state);
    if (media && kind != DeviceKind::Camera)
        media->headset->look_again();
    else if (media && media->is_on(Medium::Camera))
        std::ignore = co_await set_camera(state, true);
    co_return Result<>();
}

template <class Device> std::vector<MediaDevice> list(const std::vector<Device>& devices) {
    std::vector<MediaDevice> list;
    list.reserve(devices.size());
    for (const auto& device : devices)
        list.push_back({device.id, device.name});
    return list;
}

/// While the test tone is in use, there are no devices.
awaitable<Result<CallDevices>> devices(std::shared_ptr<MessengerState> state) {
    CallDevices found{.microphones = {},
                      .speakers = {},
                      .cameras = {},
                      .microphone = chosen_device(*state, DeviceKind::Microphone),
                      .speaker = chosen_device(*state, DeviceKind::Speaker),
                      .camera = chosen_device(*state, DeviceKind::Camera)};
    if (test_tone())
        co_return found;
    if (const auto sound = co_await on(state->workers, [] { return call_sound().devices({}); })) {
        found.microphones = list(sound->microphones);
        found.speakers = list(sound->speakers);
    }
    found.cameras = list(co_await on(state->workers, rtc::cameras));
    co_return found;
}

awaitable<Result<std::vector<ScreenSource>>> sources(std::shared_ptr<MessengerState> state,
                                                     bool with_pictures) {
    std::vector<ScreenSource> found;
    if (test_tone()) {
        found.push_back({.id = "test:pattern", .title = "Test pattern"});
        if (with_pictures)
            found.back().picture = rtc::test_picture(160, 90);
        co_return found;
    }
    constexpr int picture_size = 320;
    auto screens =
        co_await on(state->workers, [&] { return rtc::screens(with_pictures ? picture_size : 0); });
    for (auto& screen : screens)
        found.push_back({std::move(screen.id), std::move(screen.title),
                         screen.is_window ? ScreenSource::Kind::Window : ScreenSource::Kind::Screen,
                         std::move(screen.picture)});
    co_return found;
}

std::vector<SoundApp> list_apps() {
    auto programs = call_sound().programs({});
    if (!programs) {
        log::warn("velmo_messenger::calls", "sound: the apps playing: {}", programs.error());
        return {};
    }
    std::vector<SoundApp> apps;
    for (auto& program : *programs) {
        auto name = program.name.empty() ? fmt::format("Process {}", program.process) : program.name;
        apps.push_back({program.process, std::move(name), std::move(program.icon),
                        program_of(program.process), program.playing});
    }
    std::ranges::sort(apps, {}, [](const SoundApp& app) {
        return std::tuple(!app.playing, text::lower(app.name), app.process);
    });
    return apps;
}

awaitable<Result<std::vector<SoundApp>>> apps(std::shared_ptr<MessengerState> state) {
    if (test_tone()) // the test tone replaces the sound of every program
        co_return std::vector{
            SoundApp{.process = 1, .name = "Test tone", .icon = {}, .path = {}, .playing = true}};
    co_return co_await on(state->workers, list_apps);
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

/// Runs what the user does with the media of a call in the order they did it.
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
    return begin_in_call_turn(messenger, calls::choose, calls::DeviceKind::Microphone, std::move(id));
}
Operation<> choose_speaker(Messenger& messenger, std::optional<std::string> id) {
    return begin_in_call_turn(messenger, calls::choose, calls::DeviceKind::Speaker, std::move(id));
}
Operation<> choose_camera(Messenger& messenger, std::optional<std::string> id) {
    return begin_in_call_turn(messenger, calls::choose, calls::DeviceKind::Camera, std::move(id));
}

} // namespace operations
} // namespace velmo
