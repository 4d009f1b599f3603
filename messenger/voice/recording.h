#pragma once
#include "messenger/voice.h"
#include "messenger/voice/recorder.h"

namespace velmo {

/// The account's recording, if there is one. Nothing here waits for a microphone but begin().
class Recording {
public:
    struct Kept {
        std::string conversation;
        std::shared_ptr<VoiceRecorder> recorder;
    };

    /// Makes place for a new recording, and gives the token that ends it before it has begun.
    std::stop_token make_place();
    /// Puts it there. False when it isn't wanted any more.
    bool put(const std::stop_token& place, Kept recording);
    std::optional<VoiceRecording> look();
    std::shared_ptr<VoiceRecorder> recorder();

    /// Takes it out. What is about to begin doesn't.
    std::optional<Kept> take();
    /// Puts back what was taken, unless another one has begun.
    void give_back(Kept recording);

private:
    std::mutex m_lock;
    std::stop_source m_place;
    std::optional<Kept> m_kept;
};

} // namespace velmo
