#pragma once
#include "messenger/messenger.h"
#include "messenger/operation.h"
#include "platform/sound/sound.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

/// Voice notes: one is recorded in a chat, and goes out as a file of the kind Voice. Those that came are
/// played.
namespace velmo {

/// What was recorded in a chat and isn't sent yet. There is one at most.
struct VoiceRecording {
    std::string conversation;
    double seconds = 0;
    float level = 0;        ///< the highest since this was last asked, from 0 to 1
    bool listening = false; ///< the microphone is on
};

/// A voice note that is ready to play.
struct VoiceNote {
    std::unique_ptr<SoundSource> sound; ///< decoded while it plays
    double position = 0;                ///< where it begins, in seconds
    double length = 0;
};

namespace views {

/// None while nothing is recorded, also while the microphone is still being switched on.
std::optional<VoiceRecording> voice_recording(const Messenger& messenger);

/// Opens a voice note that is here, to play it from there on; from the beginning when it is as good as over
/// there. Some strangers' files take seconds.
Operation<VoiceNote> voice_note(const Messenger& messenger, std::string file, double position);

} // namespace views

namespace operations {

/// Records in a chat from now on. What was recorded before is thrown away. The error has a detail for people.
/// When the microphone stops by itself, that is told on its thread: whoever hears it must not wait there.
Operation<> record_voice_note(Messenger& messenger, std::string conversation,
                              std::function<void()> microphone_stopped = {});
/// Switches the microphone off, and keeps what was recorded.
void stop_listening(Messenger& messenger);
/// Ends the recording, also one that is about to begin, and throws it away.
void discard_voice_note(Messenger& messenger);
/// Ends the recording and sends it to its chat, perhaps as an answer. False, and nothing is sent, when it is
/// shorter than half a second. What can't be stored stays as it was, to be sent again.
Operation<bool> send_voice_note(Messenger& messenger, std::optional<std::string> reply = {});

} // namespace operations
} // namespace velmo
