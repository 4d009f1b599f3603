#include "net/link_task.h"

#include "core/log.h"
#include "net/link_session.h"

#include <algorithm>

namespace velmo::net {

asio::awaitable<void> keep_connected(std::shared_ptr<Link> link, std::shared_ptr<Link::Run> run,
                                     std::string url, LinkSettings settings) {
    const auto& times = settings.times;
    auto wait = times.first_wait;
    while (link->connecting(*run)) {
        if (auto socket = co_await connect(url, settings); !socket)
            log::debug("velmo_net", "connect: {}", socket.error().why);
        else if (co_await LinkSession(*link, *run, std::move(*socket), times).live())
            wait = times.first_wait;

        if (!link->close_session(*run))
            co_return;
        co_await sleep_for(wait);
        wait = std::min(wait * 2, times.longest_wait);
    }
}

} // namespace velmo::net
