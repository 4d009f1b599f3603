#include "app/calls/calls.h"
#include "app/calls/link_call.h"
#include "app/script/step.h"
#include "core/json.h"
#include "core/print.h"

/// Steps that start, answer and end calls, and those for voice channels.
namespace velmo {
namespace {

Calls& calls_of(const Actor& actor) { return *actor.home().calls(); }

StepResult start(Actor& actor, bool server) {
    if (!actor.chat())
        return std::unexpected("no chat");
    calls_of(actor).start(actor.home().chat(), server);
    return {};
}

Routine<StepResult> call_start(Actor& actor, std::string) { co_return start(actor, false); }

Routine<StepResult> call_start_server(Actor& actor, std::string) { co_return start(actor, true); }

Routine<StepResult> call_answer(Actor& actor, std::string) {
    if (!calls_of(actor).answerRinging())
        co_return std::unexpected("nothing rings");
    co_return {};
}

Routine<StepResult> call_decline(Actor& actor, std::string) {
    Calls& calls = calls_of(actor);
    if (!calls.rings())
        co_return std::unexpected("nothing rings");
    calls.decline(calls.ringing()->rows().front().call);
    co_return {};
}

Routine<StepResult> call_hangup(Actor& actor, std::string) {
    if (RunningCall* call = calls_of(actor).call())
        call->leave();
    co_return {};
}

Routine<StepResult> group_join(Actor& actor, std::string) {
    if (!actor.chat())
        co_return std::unexpected("no chat");
    const RunningCall* own = calls_of(actor).call();
    for (const GroupCall& call : views::group_calls(actor.app().messenger())) {
        if (call.conversation != actor.home().chat().toStdString() || (own && own->call().id == call.id))
            continue;
        calls_of(actor).join(actor.home().chat());
        co_return {};
    }
    co_return std::unexpected("no call going on there");
}

/// Opens the call page, enters the link, and clicks the button.
Routine<StepResult> on_link_page(Actor& actor, QString button, QString link = {}) {
    if (!co_await actor.open_page(Home::CallLink))
        co_return std::unexpected("no Call screen");
    if (!link.isEmpty())
        co_await actor.write("call-link", link);
    if (!button.isEmpty() && !co_await actor.click(button))
        co_return std::unexpected("no Call screen");
    co_return {};
}

Routine<StepResult> call_link(Actor& actor, std::string link) {
    co_return co_await on_link_page(actor, link.empty() ? "" : "join-link-call",
                                    QString::fromStdString(link));
}

Routine<StepResult> call_link_start(Actor& actor, std::string) {
    co_return co_await on_link_page(actor, "start-link-call");
}

Routine<StepResult> call_link_group(Actor& actor, std::string) {
    co_return co_await on_link_page(actor, "start-group-call");
}

/// Returns an error if the user isn't a host of the call.
StepResult check_host(const RunningCall* call) {
    if (!call)
        return std::unexpected(MessengerError(MessengerError::NoCall).message());
    if (!call->call().server || !call->call().host)
        return std::unexpected(MessengerError(MessengerError::NotAllowed).message());
    return {};
}

Routine<StepResult> call_lock(Actor& actor, std::string argument) {
    RunningCall* call = calls_of(actor).call();
    const StepResult allowed = check_host(call);
    if (allowed)
        call->setLocked(argument != "off");
    co_return allowed;
}

Routine<StepResult> call_end_all(Actor& actor, std::string) {
    RunningCall* call = calls_of(actor).call();
    const StepResult allowed = check_host(call);
    if (allowed)
        call->endForEveryone();
    co_return allowed;
}

Routine<StepResult> call_remove(Actor& actor, std::string name) {
    RunningCall* call = calls_of(actor).call();
    if (!call)
        co_return std::unexpected("no call");
    const auto& members = call->call().members;
    const auto member = std::ranges::find_if(
        members, [&](const CallMember& candidate) { return candidate.name.starts_with(name); });
    if (member == members.end())
        co_return std::unexpected("nobody by that name");
    const StepResult allowed = check_host(call);
    if (allowed)
        call->remove(QString::fromStdString(member->peer));
    co_return allowed;
}

/// Prints the link with its secret, since that is what the script asked for.
Routine<StepResult> print_call(Actor& actor, std::string) {
    const RunningCall* call = calls_of(actor).call();
    if (!call)
        co_return std::unexpected("no call");
    print_line(json::write(json::Object{{"call", call->call().id}, {"link", call->call().link}}));
    co_return {};
}

Routine<StepResult> voice_channel(Actor& actor, std::string argument) {
    if (!actor.chat())
        co_return {};
    if (argument == "leave")
        calls_of(actor).leaveVoiceChannel();
    else
        calls_of(actor).joinVoiceChannel(actor.home().chat());
    co_return {};
}

Routine<StepResult> voice_mic(Actor& actor, std::string argument) {
    calls_of(actor).muteVoiceChannel(argument != "on");
    co_return {};
}

Routine<StepResult> voice_print(Actor& actor, std::string) {
    const auto group = views::current_voice_channel(actor.app().messenger());
    if (!group)
        co_return std::unexpected("in no voice channel");
    const VoiceChannel channel = views::voice_channel(actor.app().messenger(), *group);
    print_line(json::write(
        json::Object{{"voice", json::Object{{"joined", channel.joined},
                                            {"mic", !channel.muted},
                                            {"with_us", static_cast<int>(channel.members.size())}}}}));
    co_return {};
}

} // namespace

std::span<const Step> call_steps() {
    static constexpr Step steps[] = {{"call-start", call_start},
                                     {"call-start-server", call_start_server},
                                     {"call-answer", call_answer},
                                     {"call-decline", call_decline},
                                     {"call-hangup", call_hangup},
                                     {"group-join", group_join},
                                     {"call-link", call_link},
                                     {"call-link-start", call_link_start},
                                     {"call-link-group", call_link_group},
                                     {"call-lock", call_lock},
                                     {"call-end-all", call_end_all},
                                     {"call-remove", call_remove},
                                     {"print-call", print_call},
                                     {"voice-channel", voice_channel},
                                     {"voice-mic", voice_mic},
                                     {"voice-print", voice_print}};
    return steps;
}

} // namespace velmo
