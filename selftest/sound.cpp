#include "platform/sound/call_sound.h"
#include "selftest/checks.h"
#include "selftest/own_thread.h"

#include <algorithm>

namespace velmo::selftest {
namespace {

std::string text_of(const SoundFormat& format) {
    return fmt::format("{} Hz, {} ch, {}-bit {}", format.rate, format.channels, format.bits,
                       format.is_float ? "float" : "PCM");
}

void check_default(const char* name, const std::vector<SoundDevice>& devices,
                   const std::optional<std::string>& chosen, CheckList& checks) {
    if (devices.empty())
        return checks.add(name, Outcome::Skip, {}, "none");
    const auto device = std::ranges::find_if(devices, [&](const auto& each) { return each.id == chosen; });
    // A speaker's output, for example, offered as if it were a microphone.
    if (device == devices.end())
        return checks.add(name, Outcome::Fail, {}, "the default one is none of them");
    checks.add(name, Outcome::Ok, {}, "the default one: " + text_of(device->format));
}

} // namespace

std::expected<SoundDevices, std::string> sound_devices() {
    return on_own_thread(5s, [] { return call_sound().devices({}); });
}

void check_sound(CheckList& checks) {
    std::optional<SoundDevices> found;
    checks.time("audio devices", [&]() -> Finding {
        auto devices = sound_devices();
        if (!devices)
            return std::unexpected(std::move(devices).error());
        found = std::move(*devices);
        return fmt::format("{} inputs, {} outputs ({}, active ones)", found->microphones.size(),
                           found->speakers.size(), found->server);
    });
    if (found) {
        check_default("default microphone", found->microphones, found->microphone, checks);
        check_default("default speaker", found->speakers, found->speaker, checks);
    }
    checks.time("sharing an app's sound", []() -> Finding {
        const auto programs = on_own_thread(5s, [] { return call_sound().programs({}); });
        if (!programs)
            return std::unexpected(programs.error());
        return fmt::format("the sound server tells who plays what ({} apps now)", programs->size());
    });
}

} // namespace velmo::selftest
