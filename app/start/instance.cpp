/*
 * Keeps a second velmo off a folder with a file lock, and lets it call the first one over a
 * loopback TCP port. acquire() takes the lock before it opens the port and writes the port file,
 * so a start that fails to get the lock can't overwrite the running program's port.
 * call_running_instance() reads that file, connects and sends a request, and gives up silently if
 * there is no usable port.
 */
#include "app/start/instance.h"

#include "core/try.h"

#include <fmt/format.h>

#include <arpa/inet.h>
#include <cerrno>
#include <charconv>
#include <fcntl.h>
#include <optional>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/time.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

constexpr auto port_file = "velmo.port";

sockaddr_in loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

/// Writes the port and the process ID in a single call, because another velmo may read the file at any
/// moment.
void write_port_file(const fs::path& folder, std::uint16_t port) {
    const auto text = fmt::format("{} {}", port, ::getpid());
    const Descriptor file(
        ::open((folder / port_file).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    // If this fails, later starts can only say that velmo is already running.
    [[maybe_unused]] const auto written = ::write(file.number(), text.data(), text.size());
}

Descriptor open_show_port(const fs::path& folder) {
    Descriptor port(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // Port 0 lets the system pick a free one; getsockname() then puts the picked port into the
    // same address.
    auto address = loopback(0);
    socklen_t size = sizeof address;
    auto* any_address = reinterpret_cast<sockaddr*>(&address);
    if (::bind(port.number(), any_address, size) != 0 || ::listen(port.number(), SOMAXCONN) != 0 ||
        ::getsockname(port.number(), any_address, &size) != 0)
        return {};
    // Written after listen(), so that whoever reads the new port can already connect.
    write_port_file(folder, ntohs(address.sin_port));
    return port;
}

std::optional<std::uint16_t> read_port_file(const fs::path& folder) {
    const auto content = files::read(folder / port_file);
    if (!content || !*content)
        return std::nullopt;
    const auto text = text_of(**content);
    std::uint16_t port = 0;
    // Parsing stops at the space: "40213 977" gives 40213, and the process ID is ignored. A number
    // above 65535 doesn't fit and counts as no port.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    return error == std::errc() ? std::optional(port) : std::nullopt;
}

} // namespace

Instance::Instance(Descriptor lock, Descriptor show_port)
    : m_lock(std::move(lock)), m_show_port(std::move(show_port)) {}

FileResult<Instance> Instance::acquire(const fs::path& folder) {
    TRY(files::create_private_folder(folder));
    const auto path = folder / "velmo.lock";
    // Programs that velmo starts must not inherit the lock: they would keep the folder locked after velmo has
    // ended.
    Descriptor lock(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    if (!lock)
        return std::unexpected(FileError{"open", path, errno});
    // LOCK_NB makes this fail at once instead of waiting for the other program. The lock belongs
    // to the open descriptor, not to the file's existence, so a lock file left over from an
    // earlier run doesn't block a start.
    if (::flock(lock.number(), LOCK_EX | LOCK_NB) != 0)
        return std::unexpected(FileError{"lock", path, errno});
    return Instance(std::move(lock), open_show_port(folder));
}

void call_running_instance(const fs::path& folder, const std::string& activation_token) {
    const auto port = read_port_file(folder);
    if (!port)
        return;
    const Descriptor connection(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // On Linux the send timeout also limits connect(), so a velmo that doesn't respond can't hold
    // up this start for long.
    const timeval at_most{.tv_sec = 1, .tv_usec = 0};
    ::setsockopt(connection.number(), SOL_SOCKET, SO_SNDTIMEO, &at_most, sizeof at_most);
    const auto address = loopback(*port);
    if (::connect(connection.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return;
    // With the token "abc" this sends two lines, "show" and "abc"; without a token, only the
    // first.
    const auto request = "show\n" + activation_token + (activation_token.empty() ? "" : "\n");
    ::send(connection.number(), request.data(), request.size(), MSG_NOSIGNAL);
}

} // namespace velmo
