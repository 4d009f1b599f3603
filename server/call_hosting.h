#pragma once
#include "core/json.h"
#include "server/media_server.h"

#include <boost/asio/any_io_executor.hpp>

#include <memory>
#include <string>
#include <string_view>
#include <variant>

namespace velmo {
class Forwarder;
}

namespace velmo::server {

/// Transports the sound and pictures of calls hosted on the server: this server's own forwarder, or an
/// external LiveKit server.
class CallMedia {
public:
    explicit CallMedia(Forwarder& own) : m_media(&own) {}
    /// Whatever goes wrong with the outside server is logged, and nobody waits for it.
    CallMedia(MediaServer outside, boost::asio::any_io_executor executor);

    struct Way {
        std::string url;
        std::string token;
    };
    /// Admits a participant to a room. `address` is the one under which they have reached this server.
    Way admit(std::string_view room, std::string_view participant, std::string_view name,
              std::string_view address) const;
    /// They have left the room here, or lost their connection to it. Sound and pictures continue.
    void step_out(std::string_view room, std::string_view participant) const;
    /// Cuts them off. An outside server lets them in again as long as their last token is good.
    void remove(std::string_view room, std::string_view participant) const;
    void close(std::string_view room) const;

private:
    struct Outside {
        MediaServer server;
        boost::asio::any_io_executor executor;
        std::shared_ptr<const int> under_way = std::make_shared<int>(); ///< held by each order

        void order(const std::string& what, std::string_view right, const json::Object& details) const;
    };
    std::variant<Forwarder*, Outside> m_media;
};

} // namespace velmo::server
