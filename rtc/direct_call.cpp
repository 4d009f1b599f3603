#include "rtc/direct_call.h"

#include "rtc/call_task.h"

#include <algorithm>

namespace velmo::rtc {

int screen_budget(const ScreenQuality& quality) {
    if (quality.rate == 5)
        return 5'529'600;
    const double pixels = quality.size * (quality.size * 9 / 16.0);
    return static_cast<int>(std::clamp(pixels * quality.rate * 0.1, 1'500'000.0, 25'000'000.0));
}

DirectCall::DirectCall(const boost::asio::any_io_executor& executor, CallSetup setup, Listener listener)
    : m_task(std::make_shared<CallTask>(executor, std::move(setup), std::move(listener))) {
    m_task->post([](CallTask& task) { task.start(); });
}
DirectCall::~DirectCall() {
    m_task->post([](CallTask& task) { task.end(); });
}

void DirectCall::set_microphone(bool on) {
    m_task->post([on](CallTask& task) { task.set_microphone(on); });
}
void DirectCall::write(std::string text) {
    m_task->post([text = std::move(text)](CallTask& task) { task.write(text); });
}
void DirectCall::screen_changed(ScreenQuality quality) {
    m_task->post([quality](CallTask& task) { task.screen_changed(quality); });
}
void DirectCall::watch(std::string peer, bool on) {
    m_task->post([peer = std::move(peer), on](CallTask& task) { task.watch(peer, on); });
}
void DirectCall::set_volume(std::string peer, double volume) {
    m_task->post([peer = std::move(peer), volume](CallTask& task) { task.set_volume(peer, false, volume); });
}
void DirectCall::set_sound_volume(std::string peer, double volume) {
    m_task->post([peer = std::move(peer), volume](CallTask& task) { task.set_volume(peer, true, volume); });
}
void DirectCall::share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) {
    m_task->post([sound = std::move(sound), app = std::move(app)](CallTask& task) mutable {
        task.share_sound(std::move(sound), std::move(app));
    });
}

void DirectCall::send_file(CallFile file) { m_task->open(std::move(file)); }

std::shared_ptr<Video> DirectCall::video(std::string_view peer, VideoKind kind) const {
    return m_task->video(peer, kind);
}

boost::asio::awaitable<std::map<std::string, PeerStats>> DirectCall::stats() const {
    return CallTask::stats(m_task);
}

} // namespace velmo::rtc
