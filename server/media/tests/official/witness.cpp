#include "server/media/tests/official/witness.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sstream>
#include <sys/wait.h>
#include <tuple>

namespace velmo::test {

namespace {

Witness::Fits with(const json::Object& part) {
    return [&part](const json::Object& fact) {
        return std::ranges::all_of(part.members(), [&](const auto& member) {
            const auto* value = fact.find(member.first);
            return value && json::write(*value) == json::write(member.second);
        });
    };
}

} // namespace

Witness::Witness(const std::vector<std::string>& command, std::string_view first) {
    auto words = command;
    std::vector<char*> arguments;
    arguments.reserve(words.size() + 1);
    for (auto& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);

    std::array<int, 2> in{}, out{};
    if (::pipe2(in.data(), O_CLOEXEC) != 0 || ::pipe2(out.data(), O_CLOEXEC) != 0)
        return;
    const Descriptor its_input(in[0]), its_output(out[1]);
    m_input = Descriptor(in[1]);
    m_output = Descriptor(out[0]);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, its_input.number(), STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, its_output.number(), STDOUT_FILENO);
    if (::posix_spawnp(&m_process, words[0].c_str(), &actions, nullptr, arguments.data(), environ) != 0)
        m_process = -1;
    posix_spawn_file_actions_destroy(&actions);
    if (!first.empty())
        tell(first);
}

Witness::~Witness() {
    if (m_process < 0)
        return;
    ::kill(m_process, SIGKILL);
    ::waitpid(m_process, nullptr, 0);
}

void Witness::tell(std::string_view command) const {
    const auto line = std::string(command) + "\n";
    std::ignore = ::write(m_input.number(), line.data(), line.size());
}

std::optional<json::Object> Witness::notices(const Fits& fits, std::chrono::seconds patience) {
    const auto until = std::chrono::steady_clock::now() + patience;
    for (std::string line; read_line(until, line);)
        if (auto fact = json::parse_object(line); fact && fits(*fact))
            return std::move(*fact);
    return std::nullopt;
}

std::optional<json::Object> Witness::notices(const json::Object& part) { return notices(with(part)); }

std::optional<json::Object> Witness::knows(const Fits& fits) {
    std::istringstream lines(m_log);
    for (std::string line; std::getline(lines, line);)
        if (auto fact = json::parse_object(line); fact && fits(*fact))
            return std::move(*fact);
    return notices(fits);
}

std::optional<json::Object> Witness::knows(const json::Object& part) { return knows(with(part)); }

bool Witness::read_line(std::chrono::steady_clock::time_point until, std::string& line) {
    for (;;) {
        if (const auto end = m_unread.find('\n'); end != m_unread.npos) {
            line = m_unread.substr(0, end);
            m_unread.erase(0, end + 1);
            m_log += line + "\n";
            return true;
        }
        const auto left =
            std::chrono::duration_cast<std::chrono::milliseconds>(until - std::chrono::steady_clock::now());
        pollfd readable{m_output.number(), POLLIN, 0};
        if (left.count() <= 0 || ::poll(&readable, 1, static_cast<int>(left.count())) <= 0)
            return false;
        std::array<char, 4096> part{};
        const auto size = ::read(m_output.number(), part.data(), part.size());
        if (size <= 0)
            return false;
        m_unread.append(part.data(), static_cast<std::size_t>(size));
    }
}

} // namespace velmo::test
