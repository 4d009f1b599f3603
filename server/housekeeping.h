#pragma once
#include "server/services.h"

#include <boost/asio/awaitable.hpp>

namespace velmo::server {

/// Deletes what has waited too long and resets the daily counts. Never ends.
boost::asio::awaitable<void> keep_house(Services& services);

} // namespace velmo::server
