#include "platform/sound/tests/test_sound_server.h"

#include <fmt/format.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <thread>

namespace velmo {
namespace {

/// Programs are let in last, when everything is there.
constexpr auto set_up = R"(load-module module-null-sink sink_name=air
load-module module-remap-source master=air.monitor source_name=mike
set-default-sink air
set-default-source mike
load-module module-native-protocol-unix auth-anonymous=1 socket=)";

} // namespace

TestSoundServer::TestSoundServer() {
    const auto socket = m_folder.path() / "socket";
    const auto script = m_folder.path() / "set-up";
    std::ofstream(script) << set_up << socket.native() << '\n';
    // Its home is its own: it would keep what was chosen for the next time. And it joins no bus: only one
    // sound server may be there.
    m_server.emplace(std::vector<std::string>{"env", "HOME=" + m_folder.path().native(),
                                              "XDG_RUNTIME_DIR=" + m_folder.path().native(),
                                              "DBUS_SESSION_BUS_ADDRESS=disabled:", "pulseaudio", "-n",
                                              "--exit-idle-time=-1", "--use-pid-file=no", "--daemonize=no",
                                              "-F", script},
                     "");
    ::setenv("PULSE_SERVER", ("unix:" + socket.native()).c_str(), 1);
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (std::system("pactl info >/dev/null 2>&1") != 0) {
        VERIFY(std::chrono::steady_clock::now() < deadline);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

TestSoundServer::~TestSoundServer() { use_no_sound_server(); }

void TestSoundServer::add_speaker(const std::string& name) {
    const auto load = [&](const std::string& module) {
        const std::unique_ptr<std::FILE, int (*)(std::FILE*)> answer(
            ::popen(("pactl load-module " + module).c_str(), "r"), ::pclose);
        std::array<char, 20> number{};
        VERIFY(answer && std::fgets(number.data(), number.size(), answer.get()));
        return std::string(number.data());
    };
    m_speakers[name] = load("module-null-sink sink_name=" + name);
    load(fmt::format("module-remap-source master={0}.monitor source_name={0}-heard", name));
}

void TestSoundServer::remove_speaker(const std::string& name) {
    VERIFY(std::system(("pactl unload-module " + m_speakers.at(name)).c_str()) == 0);
}

bool TestSoundServer::is_recording() const {
    return std::system("pactl list short source-outputs | grep --quiet protocol-native") == 0;
}

void TestSoundServer::unplug_microphone() {
    VERIFY(std::system("pactl unload-module module-remap-source") == 0);
}

void TestSoundServer::plug_in_microphone() {
    VERIFY(std::system("pactl load-module module-remap-source master=air.monitor source_name=mike "
                       ">/dev/null && pactl set-default-source mike") == 0);
}

void use_no_sound_server() { ::setenv("PULSE_SERVER", "unix:/nonexistent/velmo", 1); }

} // namespace velmo
