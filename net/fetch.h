#pragma once
#include "net/http_client.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <string>

namespace velmo::net {

/// Downloads a small document from a website, given by its http or https address. Blocks, but no longer than
/// the time limit.
std::expected<HttpReply, HttpError> fetch(const std::string& address, std::size_t largest,
                                          std::chrono::milliseconds patience);

} // namespace velmo::net
