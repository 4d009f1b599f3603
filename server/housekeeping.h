#pragma once
#include "server/services.h"

#include <boost/asio/awaitable.hpp>

namespace velmo::server {

/// Drops what has waited too long, and starts the day's counts anew. Never ends.
boost::asio::awaitable<void> keep_house(Services& services);

} // namespace velmo::server
