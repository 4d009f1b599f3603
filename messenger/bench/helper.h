#pragma once
#include <cstdio>
#include <string>
#include <sys/types.h>
#include <vector>

namespace velmo::bench {

/// Runs this program a second time in a separate process, so that its work isn't measured with the messenger.
class Helper {
public:
    /// The words tell the helper what to do.
    explicit Helper(std::vector<std::string> words);
    Helper(const Helper&) = delete;
    Helper& operator=(const Helper&) = delete;
    /// Closes the helper's input and waits for it to end.
    ~Helper();

    /// The next line that the helper prints; empty once it has ended.
    std::string line();

private:
    pid_t m_process = 0;
    std::FILE* m_input = nullptr;
    std::FILE* m_output = nullptr;
};

/// For the helper: waits until it isn't needed any more.
void wait_for_end_of_input();

} // namespace velmo::bench
