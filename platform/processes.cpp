#include "platform/processes.h"

#include <fmt/format.h>

#include <fstream>
#include <string>

namespace velmo {
namespace {

/// Returns 0 if the process has ended.
std::uint32_t parent_of(std::uint32_t process) {
    std::ifstream file(fmt::format("/proc/{}/status", process));
    constexpr std::string_view label = "PPid:";
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(label))
            return static_cast<std::uint32_t>(std::strtoul(line.c_str() + label.size(), nullptr, 10));
    return 0;
}

} // namespace

bool belongs_to(std::uint32_t process, std::uint32_t other) {
    constexpr int deepest = 64; // process ids are reused, so parents could form a cycle
    for (int depth = 0; process > 1 && depth < deepest; ++depth) {
        if (process == other)
            return true;
        process = parent_of(process);
    }
    return false;
}

std::filesystem::path program_of(std::uint32_t process) {
    std::error_code error;
    return std::filesystem::read_symlink(fmt::format("/proc/{}/exe", process), error);
}

} // namespace velmo
