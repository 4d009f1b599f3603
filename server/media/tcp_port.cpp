#include "server/media/tcp_port.h"

namespace velmo::forwarding {

using boost::asio::ip::tcp;

std::expected<tcp::acceptor, std::string> open_tcp_port(const boost::asio::any_io_executor& executor,
                                                        const tcp::endpoint& place) {
    boost::system::error_code error;
    tcp::acceptor acceptor(executor);
    acceptor.open(place.protocol(), error);
    if (!error)
        acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (!error)
        acceptor.bind(place, error);
    if (!error)
        acceptor.listen(boost::asio::socket_base::max_listen_connections, error);
    if (error)
        return std::unexpected(place.address().to_string() + ":" + std::to_string(place.port()) + ": " +
                               error.message());
    return acceptor;
}

} // namespace velmo::forwarding
