#pragma once
#include "server/hooks.h"
#include "server/media_server.h"
#include "server/server_limits.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace velmo {

struct ServerOptions {
    std::filesystem::path data{}; ///< created if it doesn't exist
    std::string address = "127.0.0.1";
    std::uint16_t port = 0; ///< 0 chooses a free one
    /// Hosts the calls instead of this server's own forwarder.
    std::optional<MediaServer> media{};
    std::uint16_t call_signal_port = 0; ///< the forwarder's TCP port; 0 chooses a free one
    std::uint16_t call_media = 0;       ///< the forwarder's UDP port; 0 chooses a free one
    ServerLimits limits{};
    /// Only for tests: a second port on 127.0.0.1 for the commands in server/control.h.
    std::optional<std::uint16_t> control_port{};
};

/// An account server for one machine: build/velmo-server runs it, and tests start it in their own process. It
/// works on its own threads; all functions can be called from any thread.
class Server {
public:
    /// Is listening once this returns. The error says what went wrong and on which file or port.
    static std::expected<std::unique_ptr<Server>, std::string> start(ServerOptions options);
    /// Ends all connections. Everything that was confirmed stays on disk for the next server that uses the
    /// same folder.
    ~Server();

    std::uint16_t port() const;
    std::string url() const;                ///< ws://127.0.0.1:PORT/ws
    std::uint16_t call_signal_port() const; ///< 0 if another server hosts the calls
    std::uint16_t call_media() const;       ///< 0 if another server hosts the calls
    std::uint16_t control_port() const;     ///< 0 if it wasn't requested

    /// For tests: faults and limits.
    ServerHooks& hooks();

private:
    struct Running;
    explicit Server(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo
