#include "core/try.h"
#include "rtc/call_trial.h"
#include "selftest/checks.h"
#include "selftest/own_thread.h"

#include <fmt/ranges.h>

#include <array>

namespace velmo::selftest {
namespace {

Finding judge_offer(std::string_view sdp) {
    struct Codec {
        const char* name;
        const char* shown;
    };
    constexpr std::array codecs{Codec{"opus", "opus"}, Codec{"h264", "H.264"}, Codec{"vp8", "VP8"},
                                Codec{"vp9", "VP9"}, Codec{"av1", "AV1"}};
    std::vector<std::string_view> offered;
    for (const auto& codec : codecs)
        if (rtc::offers_codec(sdp, codec.name))
            offered.emplace_back(codec.shown);
    const auto sections = rtc::media_sections(sdp);
    auto detail = fmt::format("audio and video, {} sections: {}; closed", sections, fmt::join(offered, ", "));
    const bool has_video = rtc::offers_codec(sdp, "h264") || rtc::offers_codec(sdp, "vp8");
    if (sections != 2 || !rtc::offers_codec(sdp, "opus") || !has_video)
        return std::unexpected(std::move(detail));
    return detail;
}

/// The sound server knows whether we really play or record, whatever our own code believes.
Finding look_at_sound_of_calls() {
    const auto devices = TRY(sound_devices());
    const bool is_on = TRY(on_own_thread(5s, [] {
        rtc::prepare_calls();
        return call_sound().is_in_use({});
    }));
    auto detail = fmt::format("velmo's own: {} inputs, {} outputs, {}", devices.microphones.size(),
                              devices.speakers.size(),
                              is_on ? "RECORDING OR PLAYING (it mustn't)" : "not recording or playing");
    if (is_on)
        return std::unexpected(std::move(detail));
    return detail;
}

} // namespace

void check_calls(CheckList& checks, bool with_devices) {
    constexpr auto name = "audio device module";
    if (with_devices)
        checks.time(name, look_at_sound_of_calls);
    else
        checks.add(name, Outcome::Skip, {}, "synthetic audio (a test run): no device module started");
    checks.time("WebRTC offer", []() -> Finding {
        constexpr auto patience = 10s;
        // The extra time lets the late answer itself come through.
        return judge_offer(TRY(on_own_thread(patience + 2s, [=] { return rtc::sample_offer(patience); })));
    });
}

} // namespace velmo::selftest
