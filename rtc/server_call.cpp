#include "rtc/server_call.h"

#include "core/ids.h"
#include "rtc/server_call_task.h"

namespace velmo::rtc {

ServerCall::ServerCall(const boost::asio::any_io_executor& executor, ServerCallSetup setup,
                       CallListener listener)
    : m_task(std::make_shared<ServerCallTask>(executor, std::move(setup), std::move(listener))) {
    m_task->post([](ServerCallTask& task) { task.start(); });
}
ServerCall::~ServerCall() {
    m_task->post([](ServerCallTask& task) { task.end(); });
}

void ServerCall::set_microphone(bool on) {
    m_task->post([on](ServerCallTask& task) { task.set_microphone(on); });
}
void ServerCall::camera_changed() {
    m_task->post([](ServerCallTask& task) { task.camera_changed(); });
}
void ServerCall::screen_changed(ScreenQuality quality) {
    m_task->post([quality](ServerCallTask& task) { task.screen_changed(quality); });
}
void ServerCall::watch(std::string peer, bool on) {
    m_task->post([peer = std::move(peer), on](ServerCallTask& task) { task.watch(peer, on); });
}
void ServerCall::set_volume(std::string peer, double volume) {
    m_task->post(
        [peer = std::move(peer), volume](ServerCallTask& task) { task.set_volume(peer, false, volume); });
}
void ServerCall::set_sound_volume(std::string peer, double volume) {
    m_task->post(
        [peer = std::move(peer), volume](ServerCallTask& task) { task.set_volume(peer, true, volume); });
}
void ServerCall::share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) {
    m_task->post([sound = std::move(sound), app = std::move(app)](ServerCallTask& task) mutable {
        task.share_sound(std::move(sound), app);
    });
}
void ServerCall::tell(CallMessage message) {
    m_task->post([message = std::move(message)](ServerCallTask& task) { task.tell(message); });
}

void ServerCall::lock(bool locked) {
    m_task->post([locked](ServerCallTask& task) {
        task.ask({{"t", "call-lock"}, {"rid", new_message_id()}, {"locked", locked}});
    });
}
void ServerCall::remove(std::string peer) {
    m_task->post([peer = std::move(peer)](ServerCallTask& task) {
        task.ask({{"t", "call-kick"}, {"rid", new_message_id()}, {"peer", peer}});
    });
}
void ServerCall::end_for_everyone() {
    m_task->post([](ServerCallTask& task) { task.ask({{"t", "call-end"}, {"rid", new_message_id()}}); });
}

std::shared_ptr<Video> ServerCall::video(std::string_view peer, VideoKind kind) const {
    return m_task->video(peer, kind);
}

boost::asio::awaitable<std::map<std::string, PeerStats>> ServerCall::stats() const {
    co_return std::map<std::string, PeerStats>();
}

} // namespace velmo::rtc
