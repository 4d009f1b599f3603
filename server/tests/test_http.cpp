/*
 * Sends one blocking HTTP request to the loopback interface and turns the response into an Answer.
 */
#include "server/tests/test_http.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/http/write.hpp>

namespace velmo::server::test {

namespace asio = boost::asio;
namespace http_ = boost::beast::http;

Answer http(std::uint16_t port, const std::string& method, const std::string& path,
            const std::map<std::string, std::string>& headers, const std::string& body) {
    asio::io_context context;
    asio::ip::tcp::socket socket(context);
    // This throws if nobody listens, whereas a failed exchange later on gives an Answer with
    // status 0.
    socket.connect({asio::ip::address_v4::loopback(), port});

    http_::request<http_::string_body> request;
    request.method_string(method);
    request.target(path);
    request.version(11);
    for (const auto& [name, value] : headers)
        request.set(name, value);
    request.body() = body;
    // Derives the Content-Length from the body, which must be set before.
    request.prepare_payload();
    boost::system::error_code error;
    http_::write(socket, request, error);

    boost::beast::flat_buffer buffer;
    http_::response_parser<http_::string_body> response;
    response.body_limit(boost::none);
    // This overwrites an error of the write, so an answer sent before the server took the whole
    // request still counts.
    http_::read(socket, buffer, response, error);
    if (error)
        return {};
    Answer answer{.status = response.get().result_int(), .body = response.get().body()};
    // Names keep the spelling of the response; of a repeated field, the last value remains.
    for (const auto& field : response.get())
        answer.headers[field.name_string()] = field.value();
    return answer;
}

} // namespace velmo::server::test
