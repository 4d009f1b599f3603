#pragma once
#include <cstdint>
#include <filesystem>
#include <string>
#include <sys/types.h>
#include <vector>

namespace velmo::server::test {

/// Runs velmo-server as a separate process, for tests that kill it.
class ChildServer {
public:
    /// Returns once it is listening. If it isn't, its port is 0.
    explicit ChildServer(const std::filesystem::path& data, std::vector<std::string> options = {});
    ~ChildServer() { kill(); }
    ChildServer(const ChildServer&) = delete;
    ChildServer& operator=(const ChildServer&) = delete;

    std::uint16_t port() const { return m_port; }
    /// Gives it no time for anything, like a crash.
    void kill();

private:
    pid_t m_process = -1;
    std::uint16_t m_port = 0;
};

} // namespace velmo::server::test
