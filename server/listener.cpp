#include "server/listener.h"

#include "core/try.h"
#include "server/http_connection.h"
#include "server/media/tcp_port.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace velmo::server {

namespace {

namespace asio = boost::asio;
using asio::ip::tcp;

constexpr auto result = asio::as_tuple(asio::use_awaitable);

} // namespace

std::expected<Listener, std::string> Listener::open(Services& services, const std::string& address,
                                                    std::uint16_t port) {
    boost::system::error_code error;
    auto ip = asio::ip::make_address(address, error);
    if (error)
        return std::unexpected(address + " isn't an address");
    auto acceptor = TRY(forwarding::open_tcp_port(services.executor, {ip, port}));
    port = acceptor.local_endpoint(error).port();
    return Listener(services, std::move(acceptor), port);
}

void Listener::start() {
    auto accept = [this] -> asio::awaitable<void> {
        asio::steady_timer pause(m_services.executor);
        while (m_acceptor.is_open()) {
            auto [error, socket] = co_await m_acceptor.async_accept(result);
            if (!error) {
                boost::system::error_code ignored;
                socket.set_option(tcp::no_delay(true), ignored);
                auto stranger = m_services.strangers.admit(socket.native_handle());
                asio::co_spawn(m_services.executor,
                               serve_connection(m_services, std::move(socket), std::move(stranger)),
                               asio::detached);
            } else if (m_acceptor.is_open()) {
                // Probably out of file descriptors, so retrying immediately would only waste time.
                pause.expires_after(std::chrono::milliseconds(100));
                co_await pause.async_wait(result);
            }
        }
    };
    asio::co_spawn(m_services.executor, std::move(accept), asio::detached);
}

void Listener::stop() {
    boost::system::error_code ignored;
    m_acceptor.close(ignored);
}

} // namespace velmo::server
