#include "platform/sound/tests/test_sound_server.h"
#include "rtc/tests/made_up_camera.h"
#include "selftest/checks.h"
#include "selftest/screen_portal.h"

#include <fmt/format.h>

#include <cstdlib>
#include <gmock/gmock.h>

namespace velmo::selftest {
namespace {

using rtc::CameraFormat;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

/// The report's lines without their times, such as "OK cameras: 0 (V4L2)".
std::vector<std::string> lines_of(void (*check)(CheckList&)) {
    CheckList checks;
    check(checks);
    std::vector<std::string> lines;
    for (const auto& line : checks.all())
        lines.push_back(fmt::format("{} {}: {}",
                                    std::array{"OK", "FAIL", "SKIP"}[static_cast<int>(line.outcome)],
                                    line.name, line.detail));
    return lines;
}

} // namespace

TEST(Sound, DevicesAreCountedAsCallsOfferThem) {
    TestSoundServer server;
    EXPECT_THAT(
        lines_of(check_sound),
        ElementsAre(
            MatchesRegex("OK audio devices: 1 inputs, 1 outputs \\(pulseaudio [0-9.]+, active ones\\)"),
            "OK default microphone: the default one: 44100 Hz, 2 ch, 16-bit PCM",
            "OK default speaker: the default one: 44100 Hz, 2 ch, 16-bit PCM",
            "OK sharing an app's sound: the sound server tells who plays what (0 apps now)"));
    const auto line_of_calls = [] {
        return lines_of([](CheckList& checks) { check_calls(checks, true); }).front();
    };
    EXPECT_EQ(line_of_calls(),
              "OK audio device module: velmo's own: 1 inputs, 1 outputs, not recording or playing");
    constexpr auto is_on = "FAIL audio device module: velmo's own: 1 inputs, 1 outputs, RECORDING OR PLAYING "
                           "(it mustn't)";
    {
        const auto speaker = call_sound().open_speaker({}, {});
        EXPECT_EQ(line_of_calls(), is_on);
    }
    {
        const auto microphone = sound_server().listen({}, {.hear = [](auto) {}, .end = [] {}}, {});
        EXPECT_EQ(line_of_calls(), is_on);
    }

    // The speaker's output takes the microphone's place on the sound server, but isn't a microphone.
    server.unplug_microphone();
    EXPECT_THAT(lines_of(check_sound)[0], HasSubstr("0 inputs, 1 outputs"));
    EXPECT_EQ(lines_of(check_sound)[1], "SKIP default microphone: none");

    server.stop();
    EXPECT_THAT(lines_of(check_sound), ElementsAre("FAIL audio devices: no sound server",
                                                   "FAIL sharing an app's sound: no sound server"));
    EXPECT_EQ(line_of_calls(), "FAIL audio device module: no sound server");
}

TEST(Cameras, ReportsTheBestFormatOfEachCamera) {
    const std::vector<CameraFormat> formats{{V4L2_PIX_FMT_YUYV, 1280, 720, 60},
                                            {V4L2_PIX_FMT_MJPEG, 1920, 1080, 29.97},
                                            {V4L2_PIX_FMT_MJPEG, 1920, 1080, 15}};
    rtc::MadeUpCameras cameras({
        {.node = {"/dev/video0", "Anna's webcam", "a", 0}, .formats = formats},
        {.node = {"/dev/video1", "Anna's webcam", "a", 1}, .gives_pictures = false},
        {.node = {"/dev/video2", "", "b", 0}, .refusal = EACCES},
        {.node = {"/dev/video4", "", "c", 0}},
        {.node = {"/dev/video6", "", "d", 0}},
    });
    EXPECT_THAT(lines_of(check_cameras),
                ElementsAre("OK cameras: 4 (V4L2)",
                            "OK camera 1: 3 formats, up to 1920×1080 at 30 fps (MJPG, YUYV), no stream",
                            StartsWith("FAIL camera 2: Camera access is off."), "OK camera 3: no formats"));
    cameras.devices().clear();
    EXPECT_THAT(lines_of(check_cameras), ElementsAre("OK cameras: 0 (V4L2)"));
}

TEST(Screen, ReportsAPictureOfTheFirstScreen) {
    const TestScreen screen;
    EXPECT_THAT(lines_of(check_screen),
                ElementsAre(MatchesRegex(
                    "OK screen sharing: 1 screens, [0-9]+ windows; a picture of the first: 320×256")));
    ::setenv("DISPLAY", ":no-screen", 1);
    EXPECT_THAT(lines_of(check_screen), ElementsAre("FAIL screen sharing: no screens (0 windows)"));
}

TEST(Screen, TheDesktopIsAskedWhatItOffersOnWayland) {
    use_private_session_bus();
    EXPECT_THAT(ask_screen_portal().error(), StartsWith("the desktop doesn't offer it: "));
    constexpr auto portal = R"(
import dbus, dbus.mainloop.glib, dbusmock, sys
from gi.repository import GLib
dbus.mainloop.glib.DBusGMainLoop(set_as_default=True)
name = dbus.service.BusName("org.freedesktop.portal.Desktop", dbus.SessionBus())
screens = dbusmock.DBusMockObject(name, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.ScreenCast",
                                  {"version": dbus.UInt32(4), "AvailableSourceTypes": dbus.UInt32(7)})
GLib.MainLoop().run())";
    const ChildProcess desktop({"/usr/bin/python3", "-c", portal}, "");
    Finding answer;
    do
        answer = ask_screen_portal();
    while (!answer);
    EXPECT_EQ(*answer, "the desktop offers screens and windows (portal version 4); no picture taken, since "
                       "it would ask for it");
}

} // namespace velmo::selftest
