#pragma once
#include <cstdint>
#include <filesystem>

/// Other processes on this computer, by their ids.
namespace velmo {

/// Whether a process is the other one, or was started by it directly or indirectly.
bool belongs_to(std::uint32_t process, std::uint32_t other);

/// The program that a process runs; empty if that can't be determined.
std::filesystem::path program_of(std::uint32_t process);

} // namespace velmo
