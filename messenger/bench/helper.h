#pragma once
#include <cstdio>
#include <string>
#include <sys/types.h>
#include <vector>

namespace velmo::bench {

/// This program once more, in a process of its own: what it takes isn't measured with the messenger.
class Helper {
public:
    /// The words say what it is to do.
    explicit Helper(std::vector<std::string> words);
    Helper(const Helper&) = delete;
    Helper& operator=(const Helper&) = delete;
    /// Ends its input, and waits until it has ended itself.
    ~Helper();

    /// The next line that it prints; empty once it has ended.
    std::string line();

private:
    pid_t m_process = 0;
    std::FILE* m_input = nullptr;
    std::FILE* m_output = nullptr;
};

/// In the helper: waits until nobody needs it any more.
void wait_for_end_of_input();

} // namespace velmo::bench
