#include "core/text.h"
#include "selftest/checks.h"

#include <fmt/format.h>

#include <fstream>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <thread>
#include <unistd.h>

namespace velmo::selftest {
namespace {

/// The value of the first line "KEY MARK VALUE" in a file, if there is one.
std::optional<std::string> value_in(const char* file, std::string_view key, char mark) {
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
        const auto at = line.find(mark);
        if (at != line.npos && text::trim(std::string_view(line).substr(0, at)) == key)
            return std::string(text::trim(std::string_view(line).substr(at + 1)));
    }
    return std::nullopt;
}

std::string unquoted(std::string_view value) {
    const bool quoted =
        value.size() > 1 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    return std::string(quoted ? value.substr(1, value.size() - 2) : value);
}

std::string name_of_system() {
    for (const auto* file : {"/etc/os-release", "/usr/lib/os-release"})
        if (const auto name = value_in(file, "PRETTY_NAME", '='))
            return unquoted(*name);
    return "Linux";
}

} // namespace

void check_system(CheckList& checks) {
    // The kernel's version is the only part of its description that doesn't reveal whose PC this is.
    utsname kernel{};
    ::uname(&kernel);
    checks.add("system", Outcome::Ok, {},
               fmt::format("{} (Linux {}), {}-bit", name_of_system(), kernel.release, 8 * sizeof(void*)));
    checks.add("CPU", Outcome::Ok, {},
               fmt::format("{}, {} threads", value_in("/proc/cpuinfo", "model name", ':').value_or("?"),
                           std::thread::hardware_concurrency()));

    struct sysinfo info{};
    if (::sysinfo(&info) == 0) {
        const auto mebibytes = std::uint64_t{info.totalram} * info.mem_unit >> 20U;
        checks.add("memory", Outcome::Ok, {},
                   fmt::format("{:.1f} GB", static_cast<double>(mebibytes) / 1024));
    } else {
        checks.add("memory", Outcome::Fail, {}, "?");
    }
    checks.add("administrator", Outcome::Ok, {},
               ::geteuid() == 0 ? "yes (running as root: velmo needn't be)" : "no");
}

} // namespace velmo::selftest
