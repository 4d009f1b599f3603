#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include <atomic>
#include <future>
#include <list>
#include <string>
#include <thread>

namespace velmo {

/// Forwards connections to a port on this machine until it cuts them.
class Tunnel {
public:
    explicit Tunnel(std::uint16_t port) : m_target(boost::asio::ip::address_v4::loopback(), port) {
        boost::asio::co_spawn(m_context, accept(), boost::asio::detached);
        m_thread = std::jthread([this] { m_context.run(); });
    }
    ~Tunnel() { m_context.stop(); }
    Tunnel(const Tunnel&) = delete;
    Tunnel& operator=(const Tunnel&) = delete;

    std::uint16_t port() const { return m_port; }
    /// The number of connections so far.
    int count() const { return m_count; }
    /// Replaces text in the server's replies. Both texts must have the same length.
    void replace(std::string old, std::string with) {
        on_thread([&] { m_replaced = {std::move(old), std::move(with)}; });
    }
    /// Breaks all connections.
    void cut() {
        on_thread([&] {
            for (auto* socket : m_open)
                socket->close();
        });
    }
    /// Nothing gets through the present connections any more, though they stay open.
    void silence() {
        on_thread([&] { m_silent = m_count; });
    }
    /// Whatever is sent from now on takes this long, in each direction.
    void delay(std::chrono::milliseconds by) { m_delay = by; }
    /// Cuts new connections immediately.
    void set_blocked(bool blocked) {
        on_thread([&] { m_blocked = blocked; });
    }

private:
    using Socket = boost::asio::ip::tcp::socket;
    static constexpr auto no_throw = boost::asio::as_tuple(boost::asio::use_awaitable);

    template <class Work> void on_thread(Work work) {
        std::promise<void> done;
        boost::asio::post(m_context, [&] {
            work();
            done.set_value();
        });
        done.get_future().wait();
    }

    boost::asio::steady_timer never() {
        return boost::asio::steady_timer(m_context, boost::asio::steady_timer::time_point::max());
    }

    boost::asio::awaitable<void> accept() {
        for (;;) {
            auto [error, socket] = co_await m_acceptor.async_accept(no_throw);
            if (error)
                co_return;
            ++m_count;
            if (!m_blocked)
                boost::asio::co_spawn(m_context, pass(std::move(socket)), boost::asio::detached);
        }
    }
    boost::asio::awaitable<void> pass(Socket client) {
        Socket server(m_context);
        const int number = m_count;
        if (const auto [error] = co_await server.async_connect(m_target, no_throw); error)
            co_return;
        const auto place = m_open.insert(m_open.end(), {&client, &server});
        int running = 2;
        auto ended = never();
        const auto finish = [&](const std::exception_ptr&) {
            client.close();
            server.close();
            if (--running == 0)
                ended.cancel();
        };
        boost::asio::co_spawn(m_context, pass(client, server, number, false), finish);
        boost::asio::co_spawn(m_context, pass(server, client, number, true), finish);
        co_await ended.async_wait(no_throw);
        m_open.erase(place, std::next(place, 2));
    }
    boost::asio::awaitable<void> pass(Socket& from, Socket& to, int number, bool is_back) {
        std::string buffer;
        for (;;) {
            buffer.resize(65'536);
            const auto [error, size] = co_await from.async_read_some(boost::asio::buffer(buffer), no_throw);
            if (number <= m_silent)
                co_await never().async_wait(no_throw);
            if (error)
                co_return;
            buffer.resize(size);
            if (const std::chrono::milliseconds delay = m_delay; delay.count() > 0)
                co_await boost::asio::steady_timer(m_context, delay).async_wait(no_throw);
            const auto& [old, with] = m_replaced;
            if (const auto at = old.empty() || !is_back ? buffer.npos : buffer.find(old); at != buffer.npos)
                buffer.replace(at, old.size(), with);
            if (const auto [failure, sent] =
                    co_await boost::asio::async_write(to, boost::asio::buffer(buffer), no_throw);
                failure)
                co_return;
        }
    }

    boost::asio::io_context m_context;
    boost::asio::ip::tcp::acceptor m_acceptor{m_context, {boost::asio::ip::address_v4::loopback(), 0}};
    const std::uint16_t m_port = m_acceptor.local_endpoint().port();
    const boost::asio::ip::tcp::endpoint m_target;
    std::list<Socket*> m_open;
    std::pair<std::string, std::string> m_replaced;
    bool m_blocked = false;
    std::atomic<int> m_count = 0;
    std::atomic<std::chrono::milliseconds> m_delay{};
    int m_silent = 0; ///< the last connection that says nothing
    std::jthread m_thread;
};

} // namespace velmo
