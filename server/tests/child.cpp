#include "server/tests/child.h"

#include "platform/descriptor.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

namespace velmo::server::test {

ChildServer::ChildServer(const std::filesystem::path& data, std::vector<std::string> options) {
    options.insert(options.begin(), {VELMO_SERVER, "--port", "0", "--data", data.string()});
    std::vector<char*> arguments;
    arguments.reserve(options.size() + 1);
    for (auto& option : options)
        arguments.push_back(option.data());
    arguments.push_back(nullptr);

    std::array<int, 2> pipe{};
    if (::pipe2(pipe.data(), O_CLOEXEC) != 0)
        return;
    Descriptor output(pipe[0]);
    {
        Descriptor input(pipe[1]);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input.number(), STDOUT_FILENO);
        if (::posix_spawn(&m_process, VELMO_SERVER, &actions, nullptr, arguments.data(), environ) != 0)
            m_process = -1;
        posix_spawn_file_actions_destroy(&actions);
    }
    // It prints "velmo-server listens on ADDRESS:PORT".
    std::string line;
    for (char next = 0; ::read(output.number(), &next, 1) == 1 && next != '\n';)
        line += next;
    if (auto colon = line.find(':'); colon != line.npos)
        m_port = static_cast<std::uint16_t>(std::strtol(line.c_str() + colon + 1, nullptr, 10));
}

void ChildServer::kill() {
    if (m_process < 0)
        return;
    ::kill(m_process, SIGKILL);
    ::waitpid(std::exchange(m_process, -1), nullptr, 0);
}

} // namespace velmo::server::test
