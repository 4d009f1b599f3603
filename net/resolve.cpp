#include "net/resolve.h"

#include <boost/asio/posix/stream_descriptor.hpp>

#include <cstring>
#include <fcntl.h>
#include <future>
#include <netdb.h>
#include <sys/eventfd.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace velmo::net {
namespace {

using Answer = std::expected<Endpoints, std::string>;

Answer look_up(const std::string& host, const std::string& port) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* found = nullptr;
    if (int code = getaddrinfo(host.c_str(), port.c_str(), &hints, &found); code != 0)
        return std::unexpected(gai_strerror(code));

    Endpoints endpoints;
    for (auto* entry = found; entry; entry = entry->ai_next) {
        auto& endpoint = endpoints.emplace_back();
        endpoint.resize(entry->ai_addrlen);
        std::memcpy(endpoint.data(), entry->ai_addr, entry->ai_addrlen);
    }
    freeaddrinfo(found);
    return endpoints;
}

} // namespace

asio::awaitable<Answer> resolve(std::string host, std::string port) {
    // The thread uses nothing that belongs to the caller: it signals through its own descriptor.
    asio::posix::stream_descriptor bell(co_await asio::this_coro::executor);
    boost::system::error_code not_taken;
    int descriptor = eventfd(0, EFD_CLOEXEC);
    bell.assign(descriptor, not_taken);
    if (not_taken)
        close(descriptor);
    int ringer = not_taken ? -1 : fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    if (ringer < 0)
        co_return std::unexpected("no file descriptor left");

    std::promise<Answer> promise;
    auto answer = promise.get_future();
    try {
        std::thread([promise = std::move(promise), host, port, ringer]() mutable {
            promise.set_value(look_up(host, port));
            eventfd_write(ringer, 1);
            close(ringer);
        }).detach();
    } catch (const std::system_error& error) {
        close(ringer);
        co_return std::unexpected(error.what());
    }

    std::uint64_t rings = 0;
    auto [error, size] = co_await bell.async_read_some(asio::buffer(&rings, sizeof rings), no_throw);
    if (error)
        co_return std::unexpected(error.message());
    co_return answer.get();
}

} // namespace velmo::net
