#pragma once
#include <boost/asio/awaitable.hpp>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace velmo::server {

/// What this server reads of an HTTP request.
struct HttpRequest {
    std::string method;
    std::string path;
    std::string token;  ///< "x-velmo-token"
    std::string offset; ///< "x-velmo-offset"
    std::string range;
    std::size_t size = 0; ///< of the body, as announced
    /// Reads the body, once somebody wants it. None when it is larger than that, or doesn't arrive.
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
