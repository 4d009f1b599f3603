#include "net/interruptions.h"

#include <array>
#include <ctime>
#include <limits>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <sys/timerfd.h>
#include <tuple>
#include <unistd.h>

namespace velmo::net {
namespace {

/// A timer that is never due. The system cancels it when the clock jumps, as it does when the PC wakes.
int open_clock() {
    const int timer = timerfd_create(CLOCK_REALTIME, TFD_NONBLOCK | TFD_CLOEXEC);
    const itimerspec never{.it_interval = {}, .it_value = {std::numeric_limits<std::time_t>::max(), 0}};
    if (timer >= 0)
        timerfd_settime(timer, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr);
    return timer;
}

int open_addresses() {
    const int news = ::socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE);
    sockaddr_nl wanted{};
    wanted.nl_family = AF_NETLINK;
    wanted.nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
    if (news >= 0) // If it fails, nothing is ever heard from there, as without the socket.
        std::ignore = ::bind(news, reinterpret_cast<const sockaddr*>(&wanted), sizeof wanted);
    return news;
}

void watch(asio::posix::stream_descriptor& source, int descriptor) {
    boost::system::error_code not_taken;
    source.assign(descriptor, not_taken);
    if (not_taken && descriptor >= 0)
        close(descriptor);
}

asio::awaitable<void> readable(asio::posix::stream_descriptor& source) {
    if (source.is_open())
        co_await source.async_wait(asio::posix::stream_descriptor::wait_read, no_throw);
    else
        co_await sleep_until(Clock::time_point::max());
}

/// Takes what has come. Other news are that an address is new, or goes on being ours.
bool tells_of_loss(int news) {
    bool loss = false;
    alignas(nlmsghdr) std::array<char, 8192> buffer;
    for (ssize_t size = 0; (size = ::recv(news, buffer.data(), buffer.size(), 0)) > 0;) {
        auto left = static_cast<unsigned>(size);
        for (auto* message = reinterpret_cast<nlmsghdr*>(buffer.data()); NLMSG_OK(message, left);
             message = NLMSG_NEXT(message, left))
            loss = loss || message->nlmsg_type == RTM_DELADDR;
    }
    return loss;
}

} // namespace

Interruptions::Interruptions(const asio::any_io_executor& executor)
    : m_clock(executor), m_addresses(executor) {
    watch(m_clock, open_clock());
    watch(m_addresses, open_addresses());
}

asio::awaitable<void> Interruptions::next() {
    using namespace asio::experimental::awaitable_operators;
    co_await (clock_jumps() || address_goes());
}

asio::awaitable<void> Interruptions::clock_jumps() {
    co_await readable(m_clock);
    std::uint64_t times = 0;
    [[maybe_unused]] const auto cancelled = ::read(m_clock.native_handle(), &times, sizeof times);
}

asio::awaitable<void> Interruptions::address_goes() {
    do
        co_await readable(m_addresses);
    while (!tells_of_loss(m_addresses.native_handle()));
}

} // namespace velmo::net
