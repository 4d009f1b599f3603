#pragma once
#include <boost/asio/awaitable.hpp>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace velmo::server {

/// The parts of an HTTP request that this server uses.
struct HttpRequest {
    std::string method;
    std::string path;
    std::string token;  ///< the header "x-velmo-token"
    std::string offset; ///< the header "x-velmo-offset"
    std::string range;
    std::size_t size = 0; ///< of the body, as announced
    /// Reads the body on demand. Returns nothing if it exceeds `most` or doesn't arrive.
    std::function<boost::asio::awaitable<std::optional<std::string>>(std::size_t most)> read_body;
};

struct HttpReply {
    unsigned status = 200;
    std::string body{};
    std::string content_range{};
};

struct Services;
boost::asio::awaitable<HttpReply> answer_http(Services& services, const HttpRequest& request);

} // namespace velmo::server
