#pragma once
#include "core/bytes.h"
#include "net/tasks.h"

#include <expected>
#include <string>

/// STUN (RFC 5389): a server that tells a PC which address others see it under.
namespace velmo::selftest {

using StunTransaction = ByteArray<12>;

enum class StunAnswer : std::uint8_t {
    NotStun, ///< not the answer to this request
    Answered,
    AnsweredWithAddress,
};
StunAnswer check_stun_answer(ByteView datagram, const StunTransaction& transaction);

/// Asks a server, trying at most two of its addresses. The error is one line for the report.
net::asio::awaitable<std::expected<StunAnswer, std::string>> ask_stun_server(std::string host);

} // namespace velmo::selftest
