#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>

#include <functional>
#include <memory>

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

    const Strand m_strand;
    bool m_ended = false;
};

} // namespace velmo::rtc
