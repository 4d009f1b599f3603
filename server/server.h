#pragma once
#include "server/hooks.h"
#include "server/limits.h"
#include "server/media_server.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace velmo {

struct ServerOptions {
    std::filesystem::path data{}; ///< a folder; made when it isn't there
    std::string address = "127.0.0.1";
    std::uint16_t port = 0; ///< 0 picks a free one
    /// Holds the calls in place of this server's own forwarder.
    std::optional<MediaServer> media{};
    std::uint16_t call_signal_port = 0; ///< the forwarder's TCP port; 0 picks a free one
    std::uint16_t call_media = 0;       ///< its UDP port, likewise
    ServerLimits limits{};
    /// For tests only: a second port, on 127.0.0.1, that takes the commands of server/control.h.
    std::optional<std::uint16_t> control_port{};
};

/// An account server for one machine: what build/velmo-server runs, and what tests start in their own
/// process. It works on threads of its own; every function may be called from any thread.
class Server {
public:
    /// Listens once this returns. The error says what went wrong, on which file or port.
    static std::expected<std::unique_ptr<Server>, std::string> start(ServerOptions options);
    /// Ends all connections. What is confirmed stays on the disk, for the next server on the same folder.
    ~Server();

    std::uint16_t port() const;
    std::string url() const;                ///< ws://127.0.0.1:PORT/ws
    std::uint16_t call_signal_port() const; ///< 0 when another server holds the calls
    std::uint16_t call_media() const;       ///< likewise
    std::uint16_t control_port() const;     ///< 0 when it wasn't asked for

    /// For tests: faults and limits.
    ServerHooks& hooks();

private:
    struct Running;
    explicit Server(std::unique_ptr<Running> running);
    std::unique_ptr<Running> m_running;
};

} // namespace velmo
