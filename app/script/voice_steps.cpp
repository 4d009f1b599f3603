/*
 * Records and plays voice notes from a script, and prints as JSON what the recorder and the player
 * report. The signals are connected before the action that causes them, so that none is missed.
 */
#include "app/chat/voice_input.h"
#include "app/content/voice_player.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"
#include "core/json.h"

#include <fmt/format.h>

namespace velmo {
namespace {

bool is_voice_note(const ChatItem& item) {
    return item.message->file && item.message->file->kind == FileKind::Voice;
}

/// Prints what happens to the recording from now on.
void follow(Actor& actor, VoiceInput& input) {
    // Each record() step comes through here. Without removing the earlier connection, the second
    // step would make every event print twice.
    QObject::disconnect(&input, &VoiceInput::told, &actor, nullptr);
    QObject::connect(&input, &VoiceInput::told, &actor, [](const QString& what) {
        print_line(json::write(json::Object{{"voice-note", what.toStdString()}}));
    });
}

Routine<StepResult> record(Actor& actor, std::string argument) {
    // Calls `go_to_chat()` only if no chat is open: it closes things with Escape, which would end a
    // recording.
    if (!actor.chat() && !co_await go_to_chat(actor))
        co_return std::unexpected("no chat");
    auto& input = *actor.chat()->voice_input();
    follow(actor, input);
    // Any argument other than these three, also none, starts a recording. "ended" stops it
    // directly, while "send" and "cancel" click the buttons.
    if (argument == "ended")
        input.stop();
    else if (argument == "cancel" || argument == "send") {
        // Without a recording there is nothing to send or cancel, and the step succeeds without a
        // click.
        if (input.state() != VoiceInput::Idle)
            co_await actor.click(argument == "send" ? "send-voice" : "recording-cancel");
    } else if (!find_element(actor.window(), "record") || !co_await actor.click("record")) {
        input.start(); // there is no button while there's text or another recording
    }
    co_return {};
}

Routine<StepResult> play(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_voice_note);
    if (!message || !co_await reveal(actor, *message))
        co_return std::unexpected("no voice note");
    auto* player = actor.chat()->voice();
    // Keeps a single connection, as in follow(), however often this step runs.
    QObject::disconnect(player, &VoicePlayer::opened, &actor, nullptr);
    QObject::connect(player, &VoicePlayer::opened, &actor, [](const QString& file, double seconds) {
        // Doubled braces stand for single ones, and 3.14159 seconds are printed as 3.14.
        print_line(
            fmt::format(R"({{"voice":{},"seconds":{:.2f}}})", json::write(file.toStdString()), seconds));
    });
    // The element is named after the file: id "f7" gives "voice-f7".
    co_await actor.click("voice-" + QString::fromStdString(message->message->file->id));
    co_return {};
}

} // namespace

std::span<const Step> voice_steps() {
    static constexpr Step steps[] = {{"record", record}, {"voice", play}};
    return steps;
}

} // namespace velmo
