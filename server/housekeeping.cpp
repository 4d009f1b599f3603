#include "server/housekeeping.h"

#include "core/ids.h"
#include "server/account_session.h"

#include <boost/asio/use_awaitable.hpp>

namespace velmo::server {

boost::asio::awaitable<void> keep_house(Services& services) {
    boost::asio::steady_timer timer(services.executor);
    auto today = day_of(now_ms());
    for (;;) {
        auto now = now_ms();
        auto oldest = now - services.limits.wait_days * day_ms;
        services.stored_messages.drop_before(oldest);
        services.blobs.drop_before(oldest);
        if (std::exchange(today, day_of(now)) != day_of(now))
            for (const auto& [account, session] : services.accounts.all())
                session->count_anew();
        timer.expires_after(std::chrono::milliseconds(services.limits.clean_up_ms));
        co_await timer.async_wait(boost::asio::use_awaitable);
    }
}

} // namespace velmo::server
