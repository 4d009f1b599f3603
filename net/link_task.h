#pragma once
#include "net/link.h"

namespace velmo::net {

/// Maintains one connection to the account server for as long as the run lasts.
asio::awaitable<void> keep_connected(std::shared_ptr<Link> link, std::shared_ptr<Link::Run> run,
                                     std::string url, LinkSettings settings);

} // namespace velmo::net
