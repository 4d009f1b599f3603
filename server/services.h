#pragma once
#include "server/accounts.h"
#include "server/ledger.h"
#include "server/limits.h"
#include "server/mailroom.h"
#include "server/presence.h"
#include "server/visits.h"

#include <chrono>
#include <string>

namespace velmo::server {

/// Faults that tests ask for. All are off in an ordinary server.
struct Faults {
    std::int64_t refused_sends = 0; ///< how many of the next messages are refused
    std::string refusal_code;
    bool ignore_acks = false;
    std::chrono::milliseconds delay{0}; ///< before a frame leaves for its client
};

/// What all connections share. Everything in here runs on the server's one loop.
struct Services {
    Services(boost::asio::any_io_executor executor_, Ledger& ledger_, const ServerLimits& limits_)
        : executor(std::move(executor_)), limits(limits_), mailroom(ledger_) {}

    boost::asio::any_io_executor executor;
    ServerLimits limits;
    std::string tier = "free"; ///< the kind of all accounts; "paid" is the other one
    Faults faults;
    Mailroom mailroom;
    Presence presence;
    Accounts accounts;
    Visits visits;
};

} // namespace velmo::server
