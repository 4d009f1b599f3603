/*
 * Starts this program again with other arguments and talks to it through two pipes; the end of its
 * input tells the helper to stop.
 */
#include "messenger/bench/helper.h"

#include "core/verify.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velmo::bench {

Helper::Helper(std::vector<std::string> words) {
    int input[2];
    int output[2];
    // Closed automatically in every program that another helper starts.
    VERIFY(::pipe2(input, O_CLOEXEC) == 0 && ::pipe2(output, O_CLOEXEC) == 0);
    std::vector<char*> arguments{const_cast<char*>("messenger-bench")}; // NOLINT: exec doesn't write to it
    for (auto& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);
    // dup2 makes copies without O_CLOEXEC, so these stay open in the new program. The parent
    // closes its own copies of the helper's ends, or line() would never see the end of the output.
    m_process = ::fork();
    VERIFY(m_process >= 0);
    if (m_process == 0) {
        ::dup2(input[0], STDIN_FILENO);
        ::dup2(output[1], STDOUT_FILENO);
        ::execv("/proc/self/exe", arguments.data());
        ::_exit(1);
    }
    ::close(input[0]);
    ::close(output[1]);
    m_input = ::fdopen(input[1], "w");
    m_output = ::fdopen(output[0], "r");
}

Helper::~Helper() {
    // Must come before waitpid: a helper in wait_for_end_of_input goes on only once its input is
    // closed.
    std::fclose(m_input);
    ::waitpid(m_process, nullptr, 0);
    std::fclose(m_output);
}

std::string Helper::line() {
    std::string line;
    for (int character = std::fgetc(m_output); character != EOF && character != '\n';
         character = std::fgetc(m_output))
        line += static_cast<char>(character);
    return line;
}

void wait_for_end_of_input() {
    while (std::getchar() != EOF) {
    }
}

} // namespace velmo::bench
