#pragma once
#include <cstdint>
#include <filesystem>

/// Other programs that run on this computer, by the numbers of their processes.
namespace velmo {

/// Whether a process is another one, or was started by it in some way.
bool belongs_to(std::uint32_t process, std::uint32_t other);

/// What a process runs; empty when nobody may know.
std::filesystem::path program_of(std::uint32_t process);

} // namespace velmo
