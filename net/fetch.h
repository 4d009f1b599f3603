#pragma once
#include "net/http_client.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <string>

namespace velmo::net {

/// Asks a website for a small document, by its http or https address. Blocks, for that long at most.
std::expected<HttpReply, HttpError> fetch(const std::string& address, std::size_t largest,
                                          std::chrono::milliseconds patience);

} // namespace velmo::net
