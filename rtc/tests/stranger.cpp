#include "rtc/files_in.h"
#include "rtc/signaling.h"
#include "rtc/tests/caller.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <set>
#include <spawn.h>
#include <sys/wait.h>

namespace velmo::rtc {
namespace {

using namespace call_report;

/// The program on a foreign library, and its place in the room: what velmo's calls keep to isn't only what
/// velmo understands.
class Stranger {
public:
    Stranger(boost::asio::thread_pool& pool, const Server& server, const Room& room) {
        std::array<int, 2> in{}, out{};
        if (::pipe2(in.data(), O_CLOEXEC) != 0 || ::pipe2(out.data(), O_CLOEXEC) != 0)
            throw std::runtime_error("no pipes");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, in[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, out[1], STDOUT_FILENO);
        const char* const arguments[] = {"/usr/bin/python3", VELMO_STRANGER, nullptr};
        if (::posix_spawn(&m_process, arguments[0], &actions, nullptr, const_cast<char**>(arguments),
                          environ) != 0)
            throw std::runtime_error("the stranger doesn't start");
        posix_spawn_file_actions_destroy(&actions);
        ::close(in[0]);
        ::close(out[1]);
        m_input = in[1];
        m_output.reset(::fdopen(out[0], "r"));

        auto forward = [input = m_input, other = m_other](const RoomEvent& event, std::size_t) {
            if (const auto* signal = std::get_if<room_event::Signal>(&event)) {
                *other = signal->from;
                const auto line = write_signal_payload(signal->payload) + "\n";
                EXPECT_EQ(::write(input, line.data(), line.size()), ssize_t(line.size()));
            }
        };
        m_signaling.emplace(pool.get_executor(), server.url(), room, "0",
                            forward); // the others make the offers
    }
    ~Stranger() {
        m_signaling.reset();
        ::kill(m_process, SIGKILL);
        ::waitpid(m_process, nullptr, 0);
    }
    Stranger(const Stranger&) = delete;
    Stranger& operator=(const Stranger&) = delete;

    /// Reads on until it says all of that. Its own signals go into the call.
    void expect(std::set<std::string> words) {
        std::array<char, 65'536> line{};
        while (!words.empty()) {
            ASSERT_TRUE(std::fgets(line.data(), line.size(), m_output.get())) << "the stranger is gone";
            const std::string_view text(line.data(), std::strlen(line.data()) - 1);
            if (text.starts_with(R"({"desc")"))
                m_signaling->send_signal(*m_other, read_signal_payload(bytes_of(text)).value());
            words.erase(std::string(text));
        }
    }

private:
    pid_t m_process = 0;
    int m_input = -1;
    File m_output;
    const std::shared_ptr<std::string> m_other = std::make_shared<std::string>();
    std::optional<Signaling> m_signaling;
};

TEST_F(CallTest, WorksWithStrangers) {
    Caller ann(pool, *server, room);
    ann.media.camera->start(start_test_pattern(*ann.media.camera, 320, 240, 15));
    Stranger stranger(pool, *server, room);
    stranger.expect({R"({"hears": 440})", R"({"sees": [320, 240]})"});
    ann.expect<PeerJoined>();
    ann.expect_voices(1);
    ann.expect<Levels>([&](const auto&) { return ann.call->video("0", VideoKind::Camera) != nullptr; });
    ann.call->write("hello");
    stranger.expect({R"({"reads": "hello"})"});
    ann.expect<Chat>([](const auto& chat) { return chat.text == "and hello"; });
    ann.call->write("talk on");
    stranger.expect({R"({"said": "all"})"});
}

} // namespace
} // namespace velmo::rtc
