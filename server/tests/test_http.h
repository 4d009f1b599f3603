#pragma once
#include <cstdint>
#include <map>
#include <string>

namespace velmo::server::test {

struct Answer {
    unsigned status = 0; ///< 0: there was no answer
    std::string body;
    std::map<std::string, std::string> headers{};
};

/// Makes an HTTP request on its own connection.
Answer http(std::uint16_t port, const std::string& method, const std::string& path,
            const std::map<std::string, std::string>& headers = {}, const std::string& body = {});

} // namespace velmo::server::test
