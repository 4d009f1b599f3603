#include "messenger/voice/recording.h"

#include <utility>

namespace velmo {

std::stop_token Recording::make_place() {
    const std::lock_guard lock(m_lock);
    m_place.request_stop();
    m_place = std::stop_source();
    return m_place.get_token();
}

bool Recording::put(const std::stop_token& place, Kept recording) {
    const std::lock_guard lock(m_lock);
    if (place.stop_requested())
        return false;
    m_kept = std::move(recording);
    return true;
}

std::optional<VoiceRecording> Recording::look() {
    const std::lock_guard lock(m_lock);
    if (!m_kept)
        return {};
    auto& recorder = *m_kept->recorder;
    return VoiceRecording{.conversation = m_kept->conversation,
                          .seconds = recorder.seconds(),
                          .level = recorder.take_level(),
                          .listening = recorder.is_listening()};
}

std::shared_ptr<VoiceRecorder> Recording::recorder() {
    const std::lock_guard lock(m_lock);
    return m_kept ? m_kept->recorder : nullptr;
}

std::optional<Recording::Kept> Recording::remove() {
    const std::lock_guard lock(m_lock);
    return std::exchange(m_kept, std::nullopt);
}

void Recording::give_back(Kept recording) {
    const std::lock_guard lock(m_lock);
    if (!m_kept)
        m_kept = std::move(recording);
}

} // namespace velmo
