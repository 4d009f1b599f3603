#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>

#include <atomic>
#include <functional>
#include <memory>
#include <variant>

namespace velmo::rtc {

/// An object that does everything on one strand in order, until it has ended. Nothing there may block.
template <class Self> class OnStrand : public std::enable_shared_from_this<Self> {
public:
    /// Runs something on the strand, unless the object has ended by then. Can be called from any thread.
    template <class Work> void post(Work work) {
        boost::asio::post(m_strand, [self = this->shared_from_this(), work = std::move(work)]() mutable {
            if (!self->m_ended)
                std::invoke(work, *self);
        });
    }

protected:
    using Strand = boost::asio::strand<boost::asio::any_io_executor>;
    using Timer = boost::asio::steady_timer;

    explicit OnStrand(Strand strand) : m_strand(std::move(strand)) {}

    /// The same at a certain time, unless the timer is cancelled or set again before.
    template <class Work> void run_at(Timer& timer, Timer::time_point time, Work work) {
        timer.expires_at(time);
        timer.async_wait([self = this->shared_from_this(),
                          work = std::move(work)](const boost::system::error_code& error) mutable {
            if (!error && !self->m_ended)
                std::invoke(work, *self);
        });
    }
    template <class Work> void run_after(Timer& timer, Timer::duration wait, Work work) {
        run_at(timer, Timer::clock_type::now() + wait, std::move(work));
    }

    /// A listener for links, whose events are then handled on the strand. While too many messages wait there,
    /// it drops new ones: nobody can fill the memory by sending them faster than they are read.
    template <class Event, class Message, class Handle> std::function<void(Event)> listen(Handle handle) {
        constexpr std::size_t most_unread = 4 << 20;
        return [weak = this->weak_from_this(), handle = std::move(handle),
                unread = std::make_shared<std::atomic<std::size_t>>(0)](Event event) {
            const auto self = weak.lock();
            const auto* message = std::get_if<Message>(&event);
            const auto size = message ? message->content.size() + 256 : 0;
            if (!self || *unread + size > most_unread)
                return;
            *unread += size;
            self->post([handle, unread, size, event = std::move(event)](Self& target) mutable {
                *unread -= size;
                std::invoke(handle, target, std::move(event));
            });
        };
    }

    const Strand m_strand;
    bool m_ended = false;
};

} // namespace velmo::rtc
