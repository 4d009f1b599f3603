#pragma once
#include "messenger/voice.h"
#include "messenger/voice/recorder.h"

namespace velmo {

/// The account's current recording, if there is one. Only begin() waits for a microphone.
class Recording {
public:
    struct Kept {
        std::string conversation;
        std::shared_ptr<VoiceRecorder> recorder;
    };

    /// Prepares for a new recording and returns the token that cancels it before it has started.
    std::stop_token make_place();
    /// Stores the started recording. Returns false if it isn't wanted any more.
    bool put(const std::stop_token& place, Kept recording);
    std::optional<VoiceRecording> look();
    std::shared_ptr<VoiceRecorder> recorder();

    /// Removes and returns the recording, and cancels one that is about to start.
    std::optional<Kept> remove();
    /// Puts a removed recording back, unless another one has started.
    void give_back(Kept recording);

private:
    std::mutex m_lock;
    std::stop_source m_place;
    std::optional<Kept> m_kept;
};

} // namespace velmo
