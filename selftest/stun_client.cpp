#include "selftest/stun_client.h"

#include "core/secret.h"
#include "net/resolve.h"

#include <boost/asio/ip/udp.hpp>

#include <algorithm>
#include <array>

namespace velmo::selftest {
namespace {

namespace asio = net::asio;
using asio::ip::udp;
using namespace std::chrono_literals;

constexpr std::size_t header_size = 20;
constexpr ByteArray<4> magic_cookie{0x21, 0x12, 0xA4, 0x42};

constexpr auto unanswered = "no answer (UDP 3478 blocked?)";

std::size_t number_at(ByteView bytes, std::size_t place) {
    return std::size_t{bytes[place]} << 8U | bytes[place + 1];
}

Bytes binding_request(const StunTransaction& transaction) {
    Bytes request{0, 1, 0, 0};
    request.insert(request.end(), magic_cookie.begin(), magic_cookie.end());
    request.insert(request.end(), transaction.begin(), transaction.end());
    return request;
}

/// Takes the first datagram that the server sends back; returns nothing if both attempts go unanswered.
asio::awaitable<std::optional<StunAnswer>> ask(udp::endpoint server, const StunTransaction& transaction) {
    udp::socket socket(co_await asio::this_coro::executor);
    boost::system::error_code failed;
    socket.open(server.protocol(), failed);
    const auto request = binding_request(transaction);
    for (int tries = 0; tries < 2 && !failed; ++tries) {
        socket.send_to(asio::buffer(request), server, 0, failed);
        if (failed)
            break;
        ByteArray<512> datagram;
        const auto received =
            co_await net::within(1200ms, socket.async_receive(asio::buffer(datagram), net::no_throw));
        if (received && !std::get<0>(*received))
            co_return check_stun_answer(ByteView(datagram).first(std::get<1>(*received)), transaction);
    }
    co_return std::nullopt;
}

} // namespace

StunAnswer check_stun_answer(ByteView datagram, const StunTransaction& transaction) {
    constexpr std::size_t success = 0x0101, mapped_address = 0x0001, xor_mapped_address = 0x0020;
    if (datagram.size() < header_size || number_at(datagram, 0) != success ||
        !std::ranges::equal(datagram.subspan(4, 4), magic_cookie) ||
        !std::ranges::equal(datagram.subspan(8, 12), transaction))
        return StunAnswer::NotStun;
    const auto end = std::min(header_size + number_at(datagram, 2), datagram.size());
    for (auto at = header_size; at + 4 <= end;) {
        const auto type = number_at(datagram, at);
        if (type == mapped_address || type == xor_mapped_address)
            return StunAnswer::AnsweredWithAddress;
        const auto padded = (number_at(datagram, at + 2) + 3) / 4 * 4;
        at += 4 + padded;
    }
    return StunAnswer::Answered;
}

asio::awaitable<std::expected<StunAnswer, std::string>> ask_stun_server(std::string host) {
    auto found = co_await net::within(5s, net::resolve(std::move(host), "3478"));
    if (!found)
        co_return std::unexpected("no address in 5 s");
    if (!*found)
        co_return std::unexpected(std::move(*found).error());
    net::Endpoints addresses; // IPv4 addresses first
    for (const bool old : {true, false})
        std::ranges::copy_if(**found, std::back_inserter(addresses),
                             [old](const auto& each) { return each.address().is_v4() == old; });

    const auto transaction = random_bytes<12>();
    for (std::size_t i = 0; i < std::min<std::size_t>(addresses.size(), 2); ++i) {
        const udp::endpoint server(addresses[i].address(), addresses[i].port());
        if (const auto answer = co_await ask(server, transaction))
            co_return *answer;
    }
    co_return std::unexpected(unanswered);
}

} // namespace velmo::selftest
