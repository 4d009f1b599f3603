#include "platform/descriptor.h"
#include "platform/tests/network.h"
#include "rtc/signaling.h"
#include "rtc/tests/caller.h"

#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <set>
#include <spawn.h>
#include <sys/wait.h>

namespace velmo::rtc {
namespace {

using namespace call_report;

/// A participant that uses a different library, to make sure that velmo's calls follow the standards and not
/// just velmo's own behaviour.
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
        m_output = Descriptor(out[0]);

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

    /// Reads on until it has said all of that. Its own signals go into the call.
    void expect(std::set<std::string> words) {
        const auto end = std::chrono::steady_clock::now() + 60s;
        while (!words.empty()) {
            const auto line = next_line(end);
            if (line.starts_with(R"({"desc")"))
                m_signaling->send_signal(*m_other, read_signal_payload(bytes_of(line)).value());
            words.erase(line);
        }
    }

private:
    std::string next_line(std::chrono::steady_clock::time_point end) {
        while (!m_unread.contains('\n')) {
            const auto left =
                std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            pollfd output{.fd = m_output.number(), .events = POLLIN, .revents = 0};
            std::array<char, 4096> read{};
            const auto size = left > 0ms && ::poll(&output, 1, static_cast<int>(left.count())) > 0
                                  ? ::read(output.fd, read.data(), read.size())
                                  : 0;
            if (size <= 0)
                throw std::runtime_error("the stranger says nothing more");
            m_unread.append(read.data(), static_cast<std::size_t>(size));
        }
        const auto length = m_unread.find('\n');
        auto line = m_unread.substr(0, length);
        m_unread.erase(0, length + 1);
        return line;
    }

    pid_t m_process = 0;
    int m_input = -1;
    Descriptor m_output;
    std::string m_unread;
    const std::shared_ptr<std::string> m_other = std::make_shared<std::string>();
    std::optional<Signaling> m_signaling;
};

TEST_F(CallTest, WorksWithAnotherImplementation) {
    if (!has_network())
        GTEST_SKIP() << "the foreign library needs more of a network than loopback";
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
}

} // namespace
} // namespace velmo::rtc
