#include "messenger/calls/own_media.h"

#include "core/log.h"
#include "platform/sound/microphone.h"

#include <boost/asio/post.hpp>

namespace velmo::calls {
namespace {

constexpr auto log_target = "velmo_messenger::calls";

/// As large as the quality lets it be, and in the shape of a screen.
std::unique_ptr<rtc::VideoFeed> start_screen_pattern(rtc::LocalVideo& screen, const ScreenQuality& quality) {
    const double scale = quality.size > 1279 || quality.rate == 5 ? 1 : quality.size / 1280.0;
    const auto even = [&](int side) { return std::max(static_cast<int>(side * scale) / 2 * 2, 2); };
    return rtc::start_test_pattern(screen, even(1280), even(720), std::min(quality.rate, 15));
}

} // namespace

OwnMedia::OwnMedia(const asio::any_io_executor& workers)
    : m_microphone_turns(asio::make_strand(workers)), m_camera_turns(asio::make_strand(workers)),
      m_screen_turns(asio::make_strand(workers)), m_sound_turns(asio::make_strand(workers)) {}

const OwnMedia::Strand& OwnMedia::strand_of(Medium medium) const {
    switch (medium) {
    case Medium::Camera:
        return m_camera_turns;
    case Medium::Screen:
        return m_screen_turns;
    case Medium::Sound:
        return m_sound_turns;
    }
}

void OwnMedia::stop_now(Medium medium) {
    switch (medium) {
    case Medium::Camera:
        return tracks.camera->stop();
    case Medium::Screen:
        return tracks.screen->stop();
    case Medium::Sound:
        m_shared = {};
        std::lock_guard lock(m_lock);
        m_shared_sound.reset();
    }
}

void OwnMedia::close() {
    m_closed.request_stop();
    asio::post(m_microphone_turns, [self = shared_from_this()] { self->m_microphone = {}; });
    for (const auto medium : {Medium::Camera, Medium::Screen, Medium::Sound})
        asio::post(strand_of(medium), [self = shared_from_this(), medium] { self->stop_now(medium); });
}

awaitable<void> OwnMedia::stop(Medium medium) {
    co_await on(strand_of(medium), [self = shared_from_this(), medium] { self->stop_now(medium); });
}

void OwnMedia::start_microphone() {
    asio::post(m_microphone_turns, [self = shared_from_this()] {
        const auto sound = self->tracks.microphone;
        Heard heard;
        Listener listener{.hear = [sound](std::span<const std::int16_t> samples) { sound->push(samples); },
                          .end = [] {}};
        if (!test_tone()) { // a cleaner takes a steady tone for noise
            heard.cleaner = std::make_unique<rtc::Microphone>(sound);
            listener.hear = [cleaner = heard.cleaner.get()](std::span<const std::int16_t> samples) {
                cleaner->hear(samples);
            };
        }
        auto device = listen({}, std::move(listener), self->m_closed.get_token());
        if (!device)
            return log::warn(log_target, "call: {}", device.error());
        heard.device = std::move(*device);
        if (!self->m_closed.stop_requested())
            self->m_microphone = std::move(heard);
    });
}

awaitable<Result<>> OwnMedia::start_camera() {
    co_return co_await on(m_camera_turns, [self = shared_from_this()]() -> Result<> {
        if (self->m_closed.stop_requested())
            return std::unexpected(MessengerError::NoCall);
        if (!test_tone())
            return std::unexpected(MessengerError(MessengerError::Unsupported, "there is no camera"));
        self->tracks.camera->start(rtc::start_test_pattern(*self->tracks.camera, 640, 480, 15));
        return {};
    });
}

awaitable<Result<>> OwnMedia::start_screen(std::string source, ScreenQuality quality) {
    co_return co_await on(
        m_screen_turns, [self = shared_from_this(), source = std::move(source), quality]() -> Result<> {
            if (self->m_closed.stop_requested())
                return std::unexpected(MessengerError::NoCall);
            if (!test_tone())
                return std::unexpected(
                    MessengerError(MessengerError::Failed, "no such screen or window: " + source));
            self->tracks.screen->start(start_screen_pattern(*self->tracks.screen, quality));
            return {};
        });
}

awaitable<Result<>> OwnMedia::start_sound() {
    co_return co_await on(m_sound_turns, [self = shared_from_this()]() -> Result<> {
        if (self->m_closed.stop_requested())
            return std::unexpected(MessengerError::NoCall);
        if (!test_tone())
            return std::unexpected(MessengerError(MessengerError::Unsupported, "sound: nothing plays"));
        auto sound = std::make_shared<rtc::LocalSound>("velmo-music");
        constexpr float shared_tone = 660;
        auto playing = play_tone(
            shared_tone,
            {.hear = [sound](std::span<const std::int16_t> samples) { sound->push(samples); }, .end = [] {}});
        self->m_shared = std::move(playing);
        std::lock_guard lock(self->m_lock);
        self->m_shared_sound = std::move(sound);
        return {};
    });
}

std::shared_ptr<rtc::LocalSound> OwnMedia::shared_sound() const {
    std::lock_guard lock(m_lock);
    return m_shared_sound;
}

bool OwnMedia::is_on(Medium medium) const {
    switch (medium) {
    case Medium::Camera:
        return tracks.camera->is_on();
    case Medium::Screen:
        return tracks.screen->is_on();
    case Medium::Sound:
        return shared_sound() != nullptr;
    }
}

std::optional<std::string> OwnMedia::why_lost(Medium medium) const {
    if (!is_on(medium) || medium == Medium::Sound)
        return std::nullopt;
    return medium == Medium::Camera ? tracks.camera->failure() : tracks.screen->failure();
}

} // namespace velmo::calls
