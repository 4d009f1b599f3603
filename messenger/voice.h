#pragma once
#include "messenger/messenger.h"
#include "messenger/operation.h"
#include "platform/sound/sound_source.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

/// Voice notes: recording one in a chat and sending it as a file of the kind Voice, and playing received
/// ones.
namespace velmo {

/// A recording in a chat that hasn't been sent yet. There is at most one.
struct VoiceRecording {
    std::string conversation;
    double seconds = 0;
    float level = 0;        ///< the highest level since the last call, from 0 to 1
    bool listening = false; ///< the microphone is on
};

/// A voice note that is ready to be played.
struct VoiceNote {
    std::unique_ptr<SoundSource> sound; ///< decoded while it plays
    double position = 0;                ///< where it starts, in seconds
    double length = 0;
};

namespace views {

/// Returns nothing while there is no recording, including while the microphone is still being switched on.
std::optional<VoiceRecording> voice_recording(const Messenger& messenger);

/// Opens a voice note to play it from a position, or from the start if that is practically its end. Unusual
/// files can take seconds.
Operation<VoiceNote> voice_note(const Messenger& messenger, std::string file, double position);

} // namespace views

namespace operations {

/// Starts recording in a chat and discards any earlier recording. The error has a detail for users. If the
/// microphone stops by itself, the callback runs on its thread and must not block.
Operation<> record_voice_note(Messenger& messenger, std::string conversation,
                              std::function<void()> microphone_stopped = {});
/// Switches the microphone off and keeps the recording.
void stop_listening(Messenger& messenger);
/// Discards the recording, including one that is about to start.
void discard_voice_note(Messenger& messenger);
/// Ends the recording and sends it to its chat, optionally as a reply. Returns false without sending anything
/// if it is shorter than half a second. If it can't be stored, the recording is kept and can be sent again.
Operation<bool> send_voice_note(Messenger& messenger, std::optional<std::string> reply = {});

} // namespace operations
} // namespace velmo
