#include "messenger/calls/headset.h"

#include "core/log.h"
#include "platform/sound/microphone.h"

#include <boost/asio/post.hpp>
#include <fmt/format.h>

#include <algorithm>
#include <atomic>

namespace velmo::calls {
namespace {

constexpr auto log_target = "velmo_messenger::calls";
constexpr auto look_every = std::chrono::seconds(2);

const char* reason_of(const std::optional<std::string>& id, const std::optional<std::string>& chosen,
                      const std::optional<std::string>& preferred) {
    return id == chosen ? "the one picked" : id == preferred ? "the system's default" : "the first there is";
}

/// Devices are tried every two seconds, so only changes are logged.
void log_change(std::string& last, std::string line) {
    if (last != line)
        log::info(log_target, "{}", line);
    last = std::move(line);
}

} // namespace

std::optional<std::string> pick_device(const std::optional<std::string>& chosen,
                                       const std::optional<std::string>& preferred,
                                       const std::vector<SoundDevice>& devices) {
    for (const auto& id : {chosen, preferred})
        if (id && std::ranges::count(devices, *id, &SoundDevice::id) > 0)
            return id;
    return devices.empty() ? std::nullopt : std::optional(devices.front().id);
}

/// An open speaker, in the form that calls expect.
class Headset::Output final : public rtc::Speaker {
public:
    Output(std::optional<std::string> id, std::unique_ptr<OpenSpeaker> device, std::weak_ptr<Headset> owner)
        : id(std::move(id)), m_device(std::move(device)), m_owner(std::move(owner)) {}

    bool play(std::span<const std::int16_t> samples) override {
        const bool plays = m_device->play(samples);
        if (!plays && !m_told.exchange(true))
            if (const auto owner = m_owner.lock())
                owner->look_again();
        return plays;
    }
    bool is_gone() const { return m_device->is_gone(); }

    const std::optional<std::string> id;

private:
    const std::unique_ptr<OpenSpeaker> m_device;
    const std::weak_ptr<Headset> m_owner;
    std::atomic<bool> m_told = false;
};

/// An active microphone. Its sound is cleaned up and sent into the call.
class Headset::Input {
public:
    static std::expected<std::unique_ptr<Input>, std::string>
    open(std::string id, const std::shared_ptr<rtc::LocalSound>& track, const std::weak_ptr<Headset>& owner,
         const std::stop_token& stop) {
        std::unique_ptr<Input> input(new Input(std::move(id), track));
        auto device = listen(input->id,
                             {.hear = [cleaner = &input->m_cleaner](
                                          std::span<const std::int16_t> samples) { cleaner->hear(samples); },
                              .end =
                                  [ended = &input->m_ended, owner] {
                                      *ended = true;
                                      if (const auto headset = owner.lock())
                                          headset->look_again();
                                  }},
                             stop);
        if (!device)
            return std::unexpected(std::move(device.error()));
        input->m_device = std::move(*device);
        return input;
    }

    bool has_ended() const { return m_ended; }
    const std::string id;

private:
    Input(std::string id, const std::shared_ptr<rtc::LocalSound>& track)
        : id(std::move(id)), m_cleaner(track) {}

    rtc::CallMicrophone m_cleaner;
    std::atomic<bool> m_ended = false;
    std::unique_ptr<Listening> m_device; // declared last, so that it is destroyed first
};

Headset::Headset(const asio::any_io_executor& executor, const asio::any_io_executor& workers,
                 std::shared_ptr<rtc::LocalSound> track)
    : m_turns(asio::make_strand(workers)), m_track(std::move(track)), m_bell(executor) {}

Headset::~Headset() = default;

awaitable<std::expected<void, std::string>> Headset::open(Choice choice) {
    co_return co_await on(m_turns, [self = shared_from_this(), choice]() -> std::expected<void, std::string> {
        const auto devices = call_sound().devices(self->m_closed.get_token());
        if (!devices)
            return std::unexpected("no audio device");
        self->take_speaker(choice, *devices);
        return self->m_speaker ? std::expected<void, std::string>() : std::unexpected("no audio device");
    });
}

awaitable<std::optional<SoundDevices>> Headset::follow(Choice choice) {
    co_return co_await on(m_turns, [self = shared_from_this(), choice]() -> std::optional<SoundDevices> {
        const auto devices = call_sound().devices(self->m_closed.get_token());
        if (self->m_closed.stop_requested())
            return std::nullopt;
        if (!devices) { // the sound server has gone, perhaps only for a moment
            log_change(self->m_log_of_speaker, "audio: no audio device");
            const bool hears = self->m_microphone && !self->m_microphone->has_ended();
            self->m_lacks_microphone = self->m_track->is_on() && !hears;
            return std::nullopt;
        }
        self->take_microphone(choice, *devices);
        self->m_lacks_microphone = self->m_track->is_on() && !self->m_microphone;
        self->take_speaker(choice, *devices);
        if (self->m_devices == *devices)
            return std::nullopt;
        self->m_devices = *devices;
        return *devices;
    });
}

/// The old speaker keeps playing until the new one is ready.
void Headset::take_speaker(const Choice& choice, const SoundDevices& devices) {
    const auto id = pick_device(choice.speaker, devices.speaker, devices.speakers);
    if (m_speaker && !m_speaker->is_gone() && m_speaker->id == id)
        return;
    auto device = call_sound().open_speaker(id, m_closed.get_token());
    log_change(m_log_of_speaker,
               fmt::format("audio: speaker {} ({})", reason_of(id, choice.speaker, devices.speaker),
                           device ? "ok" : device.error()));
    if (!device)
        return;
    const auto former =
        std::exchange(m_speaker, std::make_shared<Output>(id, std::move(*device), weak_from_this()));
    rtc::set_speaker(m_speaker);
}

void Headset::take_microphone(const Choice& choice, const SoundDevices& devices) {
    // While the user is muted, nothing is recorded, which the desktop's own indicator shows as well.
    if (!m_track->is_on())
        return m_microphone.reset();
    if (m_microphone && m_microphone->has_ended())
        m_microphone.reset();
    const auto id = pick_device(choice.microphone, devices.microphone, devices.microphones);
    if (!id || (m_microphone && m_microphone->id == *id))
        return;
    m_microphone.reset(); // otherwise both would speak at once
    auto opened = Input::open(*id, m_track, weak_from_this(), m_closed.get_token());
    log_change(m_log_of_microphone,
               fmt::format("audio: microphone {} ({})", reason_of(id, choice.microphone, devices.microphone),
                           opened ? "ok" : opened.error()));
    if (opened)
        m_microphone = std::move(*opened);
}

awaitable<bool> Headset::wait() {
    const auto self = shared_from_this();
    co_await m_bell.wait_until(std::chrono::steady_clock::now() + look_every);
    co_return !m_closed.stop_requested();
}

void Headset::close() {
    m_closed.request_stop();
    m_bell.ring();
    asio::post(m_turns, [self = shared_from_this()] {
        self->m_microphone.reset();
        if (self->m_speaker)
            rtc::remove_speaker(self->m_speaker);
        self->m_speaker.reset();
    });
}

} // namespace velmo::calls
