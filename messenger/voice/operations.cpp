#include "core/ids.h"
#include "messenger/calls/preferences.h"
#include "messenger/engine/operate.h"
#include "messenger/files.h"
#include "messenger/transfers/file_sending.h"
#include "messenger/voice.h"
#include "messenger/voice/recording.h"

namespace velmo {
namespace {

/// Switching off a microphone takes a moment, which discarding a recording doesn't wait for.
void let_go(MessengerState& state, std::optional<Recording::Kept> recording) {
    if (recording)
        asio::post(state.workers, [recording = std::move(recording)]() mutable { recording.reset(); });
}

awaitable<Result<>> record(std::shared_ptr<MessengerState> state, std::string conversation,
                           std::function<void()> stopped, std::stop_token place) {
    auto recorder = co_await on(state->workers, [&] {
        return VoiceRecorder::start(calls::chosen_device(*state, calls::DeviceKind::Microphone),
                                    std::move(stopped), place);
    });
    if (!recorder)
        co_return std::unexpected(MessengerError(MessengerError::Unsupported, recorder.error()));
    Recording::Kept recording{.conversation = std::move(conversation), .recorder = std::move(*recorder)};
    if (state->recording.put(place, recording))
        co_return Result<>();
    let_go(*state, std::move(recording));
    co_return std::unexpected(MessengerError::Stopped);
}

awaitable<Result<bool>> send(std::shared_ptr<MessengerState> state, Recording::Kept recording,
                             std::optional<std::string> reply, std::int64_t ts) {
    auto file = co_await on(state->workers, [&] { return recording.recorder->finish(); });
    if (!file)
        co_return std::unexpected(MessengerError(MessengerError::Failed, file.error()));
    if (!*file)
        co_return false;
    OutgoingFile note{.content = std::move(**file),
                      .message = {.text = {}, .reply = std::move(reply)},
                      .name = "Voice note.m4a",
                      .mime = "audio/mp4",
                      .kind = FileKind::Voice,
                      .duration = recording.recorder->seconds()};
    const auto sent = co_await sending::send(state, recording.conversation, std::move(note), ts);
    if (sent)
        co_return true;
    state->recording.give_back(std::move(recording));
    co_return std::unexpected(sent.error());
}

Result<VoiceNote> open_note(Bytes file, double position) {
    VoiceCodec* codec = voice_codec();
    auto sound = codec ? codec->open(std::move(file)) : nullptr;
    if (!sound)
        return std::unexpected(MessengerError(MessengerError::Unsupported, "no sound that can be played"));
    constexpr double as_good_as_over = 0.05;
    const double length = sound->length();
    const double start = position < length - as_good_as_over ? position : 0;
    if (start > 0)
        sound->seek(start);
    return VoiceNote{.sound = std::move(sound), .position = start, .length = length};
}

} // namespace

std::optional<VoiceRecording> views::voice_recording(const Messenger& messenger) {
    return messenger.state().recording.look();
}

Operation<VoiceNote> views::voice_note(const Messenger& messenger, std::string file, double position) {
    Operation<VoiceNote>::Promise promise;
    auto operation = promise.operation();
    file_content(messenger, std::move(file))
        .then([workers = messenger.state().workers, position,
               promise = std::move(promise)](Result<Bytes> content) mutable {
            if (!content)
                return promise.finish(std::unexpected(content.error()));
            asio::post(workers,
                       [content = std::move(*content), position, promise = std::move(promise)]() mutable {
                           promise.finish(open_note(std::move(content), position));
                       });
        });
    return operation;
}

namespace operations {

Operation<> record_voice_note(Messenger& messenger, std::string conversation,
                              std::function<void()> microphone_stopped) {
    auto& state = messenger.state();
    const auto place = state.recording.make_place();
    let_go(state, state.recording.remove());
    return in_own_time(state, record, std::move(conversation), std::move(microphone_stopped), place);
}

void stop_listening(Messenger& messenger) {
    auto& state = messenger.state();
    if (auto recorder = state.recording.recorder())
        asio::post(state.workers, [recorder = std::move(recorder)] { recorder->stop_listening(); });
}

void discard_voice_note(Messenger& messenger) {
    auto& state = messenger.state();
    state.recording.make_place();
    let_go(state, state.recording.remove());
}

Operation<bool> send_voice_note(Messenger& messenger, std::optional<std::string> reply) {
    auto& state = messenger.state();
    if (auto recording = state.recording.remove())
        return before_the_end(state, send, std::move(*recording), std::move(reply), state.timestamp());
    Operation<bool>::Promise nothing;
    auto operation = nothing.operation();
    nothing.finish(std::unexpected(MessengerError::NotHere));
    return operation;
}

} // namespace operations
} // namespace velmo
