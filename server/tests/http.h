#pragma once
#include <cstdint>
#include <map>
#include <string>

namespace velmo::server::test {

struct Answer {
    unsigned status = 0; ///< 0: no answer at all
    std::string body;
    std::map<std::string, std::string> headers{};
};

/// One HTTP request on a connection of its own.
Answer http(std::uint16_t port, const std::string& method, const std::string& path,
            const std::map<std::string, std::string>& headers = {}, const std::string& body = {});

} // namespace velmo::server::test
