#include "messenger/calls/own_media.h"

#include "core/try.h"
#include "platform/sound/microphone.h"
#include "rtc/camera_feed.h"
#include "rtc/screens.h"

#include <boost/asio/post.hpp>

namespace velmo::calls {
namespace {

/// A test picture in the shape of a screen, as large as the quality allows.
std::unique_ptr<rtc::VideoFeed> start_screen_pattern(rtc::LocalVideo& screen, const ScreenQuality& quality) {
    const double scale = quality.size > 1279 || quality.rate == 5 ? 1 : quality.size / 1280.0;
    const auto even = [&](int side) { return std::max(static_cast<int>(side * scale) / 2 * 2, 2); };
    return rtc::start_test_pattern(screen, even(1280), even(720), std::min(quality.rate, 15));
}

/// Plays only in the left ear, to show that the sound arrives in stereo.
std::unique_ptr<Listening> play_shared_tone(Listener listener) {
    constexpr float frequency = 660;
    return play_tone(frequency,
                     {.hear =
                          [hear = std::move(listener.hear)](std::span<const std::int16_t> samples) {
                              rtc::StereoFrame frame{};
                              for (std::size_t i = 0; i < samples.size(); ++i)
                                  frame[2 * i] = samples[i];
                              hear(frame);
                          },
                      .end = std::move(listener.end)});
}

} // namespace

OwnMedia::OwnMedia(const asio::any_io_executor& executor, const asio::any_io_executor& workers)
    : headset(std::make_shared<Headset>(executor, workers, tracks.microphone)),
      m_camera_turns(asio::make_strand(workers)), m_screen_turns(asio::make_strand(workers)),
      m_sound_turns(asio::make_strand(workers)) {}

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
    headset->close();
    asio::post(m_sound_turns, [self = shared_from_this()] { self->m_tone.reset(); });
    for (const auto medium : {Medium::Camera, Medium::Screen, Medium::Sound})
        asio::post(strand_of(medium), [self = shared_from_this(), medium] { self->stop_now(medium); });
}

awaitable<void> OwnMedia::stop(Medium medium) {
    co_await on(strand_of(medium), [self = shared_from_this(), medium] { self->stop_now(medium); });
}

void OwnMedia::play_test_tone(float frequency) {
    asio::post(m_sound_turns, [self = shared_from_this(), frequency] {
        if (!self->m_closed.stop_requested())
            self->m_tone = play_tone(
                frequency, {.hear = [sound = self->tracks.microphone](
                                        std::span<const std::int16_t> samples) { sound->push(samples); },
                            .end = [] {}});
    });
}

awaitable<Result<>> OwnMedia::start_camera(std::optional<std::string> id) {
    co_return co_await on(m_camera_turns, [self = shared_from_this(), id = std::move(id)]() -> Result<> {
        auto& camera = *self->tracks.camera;
        if (test_tone()) {
            camera.start(rtc::start_test_pattern(camera, 640, 480, 15));
        } else {
            camera.stop(); // a camera can't be used by two at once
            auto feed = rtc::start_camera(camera, id, self->m_closed.get_token());
            if (!feed)
                return std::unexpected(MessengerError(MessengerError::Unsupported, feed.error()));
            camera.start(std::move(*feed));
        }
        return self->stop_if_closed(Medium::Camera);
    });
}

awaitable<Result<bool>> OwnMedia::start_screen(std::string source, ScreenQuality quality) {
    co_return co_await on(
        m_screen_turns, [self = shared_from_this(), source = std::move(source), quality]() -> Result<bool> {
            auto& screen = *self->tracks.screen;
            if (test_tone()) {
                screen.start(start_screen_pattern(screen, quality));
            } else {
                auto feed = rtc::share_screen(screen, source, quality, self->m_closed.get_token());
                if (self->m_closed.stop_requested())
                    return std::unexpected(MessengerError::NoCall);
                if (!feed)
                    return std::unexpected(MessengerError(MessengerError::Failed, feed.error()));
                if (!*feed)
                    return false;
                screen.start(std::move(*feed));
            }
            TRY(self->stop_if_closed(Medium::Screen));
            return true;
        });
}

awaitable<Result<>> OwnMedia::start_sound(std::function<bool(std::uint32_t)> is_wanted) {
    co_return co_await on(
        m_sound_turns, [self = shared_from_this(), is_wanted = std::move(is_wanted)]() -> Result<> {
            auto sound = std::make_shared<rtc::LocalSound>("velmo-music");
            Listener listener{
                .hear = [sound](std::span<const std::int16_t> samples) { sound->push(samples); },
                .end =
                    [weak = self->weak_from_this()] {
                        if (const auto media = weak.lock())
                            media->m_sound_is_lost = true;
                    }};
            if (test_tone()) {
                self->m_shared = play_shared_tone(std::move(listener));
            } else {
                auto heard =
                    call_sound().overhear(is_wanted, std::move(listener), self->m_closed.get_token());
                if (!heard)
                    return std::unexpected(
                        MessengerError(MessengerError::Unsupported, "sound: " + heard.error()));
                self->m_shared = std::move(*heard);
            }
            {
                std::lock_guard lock(self->m_lock);
                self->m_shared_sound = std::move(sound);
            }
            self->m_sound_is_lost = false;
            return self->stop_if_closed(Medium::Sound);
        });
}

/// The call may have ended while the device was starting.
Result<> OwnMedia::stop_if_closed(Medium medium) {
    if (!m_closed.stop_requested())
        return {};
    stop_now(medium);
    return std::unexpected(MessengerError::NoCall);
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
    if (!is_on(medium))
        return std::nullopt;
    if (medium == Medium::Sound)
        return m_sound_is_lost ? std::optional<std::string>("the sound server has ended") : std::nullopt;
    return medium == Medium::Camera ? tracks.camera->failure() : tracks.screen->failure();
}

} // namespace velmo::calls
