#include "app/calls/calls.h"
#include "app/script/step.h"
#include "core/json.h"

#include <cmath>

/// Steps for a running call: cameras, screens, sound, its chat, and how all of that is shown.
namespace velmo {
namespace {

using CallStep = StepResult (*)(Actor& actor, RunningCall& call, const std::string& argument);

/// Runs a step that needs a call.
template <CallStep step> Routine<StepResult> in_call(Actor& actor, std::string argument) {
    RunningCall* call = actor.home().calls()->call();
    if (!call)
        co_return std::unexpected("no call");
    co_return step(actor, *call, argument);
}

/// Finds a participant by their full name.
std::optional<QString> peer_called(const RunningCall& call, std::string_view name) {
    const auto& members = call.call().members;
    const auto found = std::ranges::find(members, name, &CallMember::name);
    return found == members.end() ? std::nullopt : std::optional(QString::fromStdString(found->peer));
}

std::optional<QString> peer_or_me(const RunningCall& call, std::string_view name) {
    return name == "me" ? std::optional(QString::fromStdString(call.call().own_peer))
                        : peer_called(call, name);
}

const std::unexpected<std::string> nobody("nobody by that name");

Routine<StepResult> call_show(Actor& actor, std::string) {
    actor.home().calls()->set_shown(true);
    co_return {};
}

Routine<StepResult> call_hide(Actor& actor, std::string) {
    actor.home().calls()->set_shown(false);
    co_return {};
}

StepResult call_max(Actor&, RunningCall& call, const std::string& argument) {
    call.stage()->set_expanded(argument != "off");
    return {};
}

StepResult call_mic(Actor&, RunningCall& call, const std::string& argument) {
    call.setMicrophone(argument == "on");
    return {};
}

StepResult camera(Actor&, RunningCall& call, const std::string& argument) {
    call.setCamera(argument != "off");
    return {};
}

StepResult tile_max(Actor&, RunningCall& call, const std::string& name) {
    const auto peer = peer_or_me(call, name);
    if (!peer)
        return nobody;
    call.stage()->enlarge(*peer, false);
    return {};
}

StepResult tile_min(Actor&, RunningCall& call, const std::string&) {
    call.stage()->restore();
    return {};
}

StepResult screen_max(Actor&, RunningCall& call, const std::string& name) {
    const auto peer = peer_or_me(call, name);
    if (!peer)
        return nobody;
    call.stage()->enlarge(*peer, true);
    return {};
}

StepResult screen_close(Actor&, RunningCall& call, const std::string& name) {
    const auto peer = peer_called(call, name);
    if (!peer)
        return nobody;
    call.stage()->watch(*peer, false);
    return {};
}

StepResult screen_watch(Actor&, RunningCall& call, const std::string& name) {
    const auto peer = peer_called(call, name);
    if (!peer)
        return nobody;
    call.stage()->watch(*peer, true);
    return {};
}

Routine<StepResult> screen_zoom(Actor& actor, std::string argument) {
    RunningCall* call = actor.home().calls()->call();
    const auto step = argument == "in"       ? ScreenZoom::In
                      : argument == "out"    ? ScreenZoom::Out
                      : argument == "actual" ? ScreenZoom::ActualSize
                                             : ScreenZoom::Fit;
    if (!call || !call->stage()->zoomScreen(step))
        co_return std::unexpected("no shared screen shown");
    co_return {};
}

/// Hides the controls, as happens when the pointer hasn't moved for a while.
Routine<StepResult> call_rest(Actor& actor, std::string) {
    if (QQuickItem* screen = find_element(actor.window(), "running-call"))
        QMetaObject::invokeMethod(screen, "rest");
    co_return {};
}

/// Shares the first screen or window available.
Routine<StepResult> share_first(Actor& actor, std::optional<ScreenQuality> quality) {
    const auto sources = co_await actor.outcome_of(views::screen_sources(actor.app().messenger(), false));
    RunningCall* call = actor.home().calls()->call();
    if (!sources || sources->empty())
        co_return std::unexpected("nothing to share");
    if (!call)
        co_return std::unexpected("no call");
    call->screen_share()->share(QString::fromStdString(sources->front().id), quality);
    co_return {};
}

Routine<StepResult> share(Actor& actor, std::string argument) {
    if (argument != "stop")
        co_return co_await share_first(actor, {});
    if (RunningCall* call = actor.home().calls()->call())
        call->screen_share()->stop();
    co_return {};
}

Routine<StepResult> share_quality(Actor& actor, std::string argument) {
    const auto parts = split(argument, 'x');
    if (!parts)
        co_return std::unexpected("share-quality:SIDExFPS");
    const auto side = read_count(parts->first);
    const auto rate = read_count(parts->second);
    if (!side || !rate)
        co_return std::unexpected(side ? "fps" : "side");
    constexpr int rates[] = {5, 15, 30, 60};
    ScreenQuality quality{.size = 3840};
    for (const int size : {2560, 1920, 1280}) {
        if (*side <= static_cast<std::uint64_t>(size))
            quality.size = size;
    }
    const auto* known = std::ranges::find(rates, *rate);
    quality.rate = known == std::end(rates) ? 30 : *known;
    co_return co_await share_first(actor, quality);
}

StepResult share_sound(Actor&, RunningCall& call, const std::string& argument) {
    if (argument == "on")
        call.sound_share()->shareAll();
    else
        call.sound_share()->stop();
    return {};
}

/// "NAME|VALUE": the person and their new volume.
Routine<StepResult> set_volume(Actor& actor, std::string argument, bool sound) {
    const auto parts = split(argument, '|');
    if (!parts)
        co_return std::unexpected("volume:NAME|VALUE");
    const auto value = read_number(parts->second);
    if (!value)
        co_return std::unexpected("VALUE");
    RunningCall* call = actor.home().calls()->call();
    if (!call)
        co_return std::unexpected("no call");
    const auto peer = peer_called(*call, parts->first);
    if (!peer)
        co_return nobody;
    if (sound)
        call->setSoundVolume(*peer, *value);
    else
        call->setVolume(*peer, *value / 100);
    co_return {};
}

Routine<StepResult> volume(Actor& actor, std::string argument) {
    co_return co_await set_volume(actor, std::move(argument), false);
}

Routine<StepResult> sound_volume(Actor& actor, std::string argument) {
    co_return co_await set_volume(actor, std::move(argument), true);
}

StepResult call_chat(Actor&, RunningCall& call, const std::string& argument) {
    call.chat()->set_open(argument != "close");
    return {};
}

StepResult call_chat_send(Actor&, RunningCall& call, const std::string& text) {
    call.chat()->set_open(true);
    call.chat()->setProperty("draft", QString::fromStdString(text));
    call.chat()->send();
    return {};
}

StepResult call_files(Actor&, RunningCall& call, const std::string& paths) {
    call.chat()->sendFiles(files_of(paths));
    return {};
}

Routine<StepResult> call_file_save(Actor& actor, std::string name) {
    RunningCall* call = actor.home().calls()->call();
    for (const CallFile& file : call ? call->chat()->files() : std::vector<CallFile>()) {
        if (file.own || file.name != name)
            continue;
        call->chat()->save(QString::fromStdString(file.id));
        co_return {};
    }
    co_return std::unexpected("no such file");
}

/// Shows a warning as if the server or a device had reported it.
StepResult call_warning(Actor& actor, RunningCall& call, const std::string& code) {
    Q_EMIT actor.app().happened(events::CallNotice{{code, {}}, call.call().id});
    return {};
}

json::Value text_or_null(const std::optional<std::string>& text) {
    return text ? json::Value(*text) : json::Value(nullptr);
}

StepResult print_people(Actor&, RunningCall& call, const std::string&) {
    json::Array people;
    for (const CallMember& member : call.call().members)
        people.push_back(json::Object{{"name", member.name},
                                      {"volume", static_cast<double>(member.volume)},
                                      {"sharing", member.screen},
                                      {"screen", member.screen},
                                      {"sound", member.sound},
                                      {"sound_app", text_or_null(member.sound_app)},
                                      {"sound_volume", static_cast<double>(member.sound_volume)}});
    print_line(
        json::write(json::Object{{"people", std::move(people)},
                                 {"me", json::Object{{"sound", call.call().sound},
                                                     {"sound_app", text_or_null(call.call().sound_app)},
                                                     {"screen", call.call().shared_screen.has_value()}}},
                                 {"closed", static_cast<int>(call.stage()->closed().size())}}));
    return {};
}

/// Prints the videos that the window shows.
Routine<StepResult> print_video(Actor& actor, std::string) {
    std::vector<std::string> lines;
    if (RunningCall* call = actor.home().calls()->call()) {
        for (const VideoView* view : call->videos()->views()) {
            const auto& frame = view->frame();
            if (frame.picture)
                lines.push_back(json::write(
                    json::Object{{"id", view->peer().toStdString()},
                                 {"kind", view->kind() == VideoKind::Camera ? "Camera" : "Screen"},
                                 {"width", frame.width},
                                 {"height", frame.height},
                                 {"seq", frame.number}}));
        }
    }
    std::ranges::sort(lines);
    std::string list;
    for (const std::string& line : lines)
        list += (list.empty() ? "" : ",") + line;
    print_line(R"({"video":[)" + list + "]}");
    co_return {};
}

StepResult print_flows(Actor&, RunningCall& call, const std::string&) {
    const auto words = [](const std::optional<VideoStats>& stats) {
        return stats ? json::Value(describe(*stats)) : json::Value(nullptr);
    };
    json::Array flows;
    for (const auto& [peer, stats] : call.screen_share()->stats()) {
        const auto& members = call.call().members;
        const auto member = std::ranges::find(members, peer, &CallMember::peer);
        flows.push_back(json::Object{{"name", member == members.end() ? "" : member->name},
                                     {"out", words(stats.outgoing)},
                                     {"in", words(stats.incoming)},
                                     {"unwatched", stats.closed}});
    }
    print_line(json::write(json::Object{{"flows", std::move(flows)}}));
    return {};
}

Routine<StepResult> print_call_chat(Actor& actor, std::string) {
    json::Array lines;
    json::Array files;
    const RunningCall* call = actor.home().calls()->call();
    const CallChat* chat = call ? const_cast<RunningCall*>(call)->chat() : nullptr;
    if (chat) {
        for (const CallLine& line : chat->rows())
            lines.push_back(json::Object{
                {"mine", line.own}, {"text", line.text.toStdString()}, {"file", !line.file.isEmpty()}});
        for (const CallFile& file : chat->files())
            files.push_back(json::Object{{"name", file.name},
                                         {"mine", file.own},
                                         {"size", file.size},
                                         {"done", file.complete},
                                         {"failed", file.failed},
                                         {"saved", file.saved_as.has_value()},
                                         {"progress", std::round(file.progress * 100)}});
    }
    print_line(json::write(json::Object{{"call-chat", json::Object{{"lines", std::move(lines)},
                                                                   {"files", std::move(files)},
                                                                   {"unread", chat ? chat->unread() : 0},
                                                                   {"open", chat && chat->is_open()}}}}));
    co_return {};
}

Routine<StepResult> click_button(Actor& actor, QString button) {
    if (!find_element(actor.window(), button) || !co_await actor.click(button))
        co_return std::unexpected("no devices button");
    co_return {};
}

Routine<StepResult> call_devices(Actor& actor, std::string) {
    co_return co_await click_button(actor, "screen-devices");
}

Routine<StepResult> call_share(Actor& actor, std::string) {
    co_return co_await click_button(actor, "screen-share");
}

Routine<StepResult> call_sound(Actor& actor, std::string) {
    co_return co_await click_button(actor, "call-sound");
}

Routine<StepResult> call_tile_menu(Actor& actor, std::string name) {
    const RunningCall* call = actor.home().calls()->call();
    if (!call)
        co_return std::unexpected("no call");
    const auto peer = peer_called(*call, name);
    if (!peer)
        co_return nobody;
    const QString tile = "tile-" + *peer;
    if (!find_element(actor.window(), tile) || !co_await actor.click(tile, Qt::RightButton))
        co_return std::unexpected("their tile isn't drawn");
    co_return {};
}

Routine<StepResult> print_devices(Actor& actor, std::string) {
    const auto found = co_await actor.outcome_of(views::call_devices(actor.app().messenger()));
    const CallDevices devices = found.value_or(CallDevices());
    print_line(json::write(
        json::Object{{"devices", json::Object{{"camera", text_or_null(devices.camera)},
                                              {"input", text_or_null(devices.microphone)},
                                              {"output", text_or_null(devices.speaker)},
                                              {"cameras", static_cast<int>(devices.cameras.size())},
                                              {"camera_unavailable", nullptr}}}}));
    co_return {};
}

} // namespace

std::span<const Step> call_screen_steps() {
    static constexpr Step steps[] = {{"call-show", call_show},
                                     {"call-hide", call_hide},
                                     {"call-max", in_call<call_max>},
                                     {"call-mic", in_call<call_mic>},
                                     {"camera", in_call<camera>},
                                     {"tile-max", in_call<tile_max>},
                                     {"tile-min", in_call<tile_min>},
                                     {"screen-max", in_call<screen_max>},
                                     {"screen-close", in_call<screen_close>},
                                     {"screen-watch", in_call<screen_watch>},
                                     {"screen-zoom", screen_zoom},
                                     {"call-rest", call_rest},
                                     {"share", share},
                                     {"share-quality", share_quality},
                                     {"share-sound", in_call<share_sound>},
                                     {"volume", volume},
                                     {"sound-volume", sound_volume},
                                     {"call-chat", in_call<call_chat>},
                                     {"call-chat-send", in_call<call_chat_send>},
                                     {"call-files", in_call<call_files>},
                                     {"call-file-save", call_file_save},
                                     {"call-warning", in_call<call_warning>},
                                     {"print-people", in_call<print_people>},
                                     {"print-video", print_video},
                                     {"print-flows", in_call<print_flows>},
                                     {"print-call-chat", print_call_chat},
                                     {"call-devices", call_devices},
                                     {"call-share", call_share},
                                     {"call-sound", call_sound},
                                     {"call-tile-menu", call_tile_menu},
                                     {"print-devices", print_devices}};
    return steps;
}

} // namespace velmo
