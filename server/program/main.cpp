#include "core/print.h"
#include "server/server.h"

#include <charconv>
#include <csignal>
#include <optional>
#include <span>
#include <string_view>

namespace {

using velmo::ServerOptions;

constexpr std::string_view usage = R"(velmo-server --data FOLDER [OPTION VALUE]...

An account server for velmo on one machine. It keeps what it stores in FOLDER.

  --port 5281               0 picks free ones, also for calls, which take TCP 7880 and UDP 7882 otherwise
  --listen 127.0.0.1        the address to listen on
  --livekit URL,KEY,SECRET  a media server (ws:// or wss://) that holds the calls in place of this one
  --control PORT            for tests: takes commands that make the server fail
)";

std::optional<std::uint16_t> port_of(std::string_view text) {
    std::uint16_t port = 0;
    auto [end, error] = std::from_chars(text.begin(), text.end(), port);
    return error == std::errc() && end == text.end() ? std::optional(port) : std::nullopt;
}

std::optional<velmo::MediaServer> media_server_of(std::string_view text) {
    auto secret = text.rfind(',');
    auto key = text.substr(0, secret).rfind(',');
    if (secret == text.npos || key == text.npos || !(text.starts_with("ws://") || text.starts_with("wss://")))
        return std::nullopt;
    return velmo::MediaServer(std::string(text.substr(0, key)),
                              std::string(text.substr(key + 1, secret - key - 1)),
                              std::string(text.substr(secret + 1)));
}

std::optional<ServerOptions> options_of(std::span<char*> arguments) {
    ServerOptions options{.port = 5281};
    for (std::size_t i = 1; i < arguments.size(); i += 2) {
        std::string_view name = arguments[i];
        if (i + 1 == arguments.size())
            return std::nullopt;
        std::string_view value = arguments[i + 1];
        if (name == "--data") {
            options.data = value;
        } else if (name == "--listen") {
            options.address = value;
        } else if (name == "--livekit") {
            options.media = media_server_of(value);
            if (!options.media)
                return std::nullopt;
        } else if (auto port = port_of(value); port && name == "--port") {
            options.port = *port;
        } else if (port && name == "--control") {
            options.control_port = port;
        } else {
            return std::nullopt;
        }
    }
    if (options.port != 0) {
        options.call_door = 7880;
        options.call_media = 7882;
    }
    return options.data.empty() ? std::nullopt : std::optional(options);
}

/// Holds these signals back from every thread that starts later, so that wait() gets them.
sigset_t block_signals() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return signals;
}

} // namespace

int main(int count, char** arguments) {
    auto options = options_of({arguments, static_cast<std::size_t>(count)});
    if (!options) {
        velmo::print(stderr, "{}", usage);
        return 2;
    }
    auto signals = block_signals();
    auto server = velmo::Server::start(*options);
    if (!server) {
        velmo::print(stderr, "velmo-server: {}\n", server.error());
        return 1;
    }
    velmo::print(stdout, "velmo-server listens on {}:{}", options->address, (*server)->port());
    if (!options->media)
        velmo::print(stdout, ", for calls on TCP port {} and UDP port {}", (*server)->call_door(),
                     (*server)->call_media());
    if (options->control_port)
        velmo::print(stdout, ", for tests on 127.0.0.1:{}", (*server)->control_port());
    velmo::print(stdout, "\n");
    std::fflush(stdout);
    int signal = 0;
    sigwait(&signals, &signal);
}
