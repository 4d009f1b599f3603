#include "net/link_task.h"

#include "core/log.h"
#include "net/session.h"

#include <algorithm>

namespace velmo::net {
namespace {

using Connected = std::expected<WebSocket, std::string>;

asio::awaitable<Connected> connect(std::string address, const LinkSettings& settings) {
    auto url = parse_server_url(address);
    if (!url)
        co_return std::unexpected(std::move(url).error());
    auto tls = url->tls ? settings.tls() : nullptr;
    auto socket =
        co_await within(settings.times.connect, WebSocket::connect(std::move(*url), std::move(tls)));
    if (!socket)
        co_return std::unexpected("timed out");
    co_return std::move(*socket);
}

} // namespace

asio::awaitable<void> keep_connected(std::shared_ptr<Link> link, std::shared_ptr<Link::Run> run,
                                     std::string url, LinkSettings settings) {
    const auto& times = settings.times;
    auto wait = times.first_wait;
    while (link->connecting(*run)) {
        if (auto socket = co_await connect(url, settings); !socket)
            log::debug("velmo_net", "connect: {}", socket.error());
        else if (co_await Session(*link, *run, std::move(*socket), times).live())
            wait = times.first_wait;

        if (!link->close_session(*run))
            co_return;
        co_await sleep_for(wait);
        wait = std::min(wait * 2, times.longest_wait);
    }
}

} // namespace velmo::net
