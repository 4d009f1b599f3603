#include "platform/tests/desktop_session.h"

#include "core/verify.h"

#include <array>
#include <chrono>
#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <gio/gio.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace velmo {

namespace {

constexpr auto secret_service = "org.freedesktop.secrets";
constexpr auto password = "password";

/// Without service files, nothing starts on it by itself.
constexpr auto bus_configuration = R"(<busconfig>
  <type>session</type>
  <listen>unix:dir=FOLDER</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>)";

bool is_owned(const char* name) {
    auto* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    VERIFY(bus);
    auto* reply = g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "NameHasOwner",
        g_variant_new("(s)", name), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
    VERIFY(reply);
    gboolean owned = FALSE;
    g_variant_get(reply, "(b)", &owned);
    g_variant_unref(reply);
    g_object_unref(bus);
    return owned;
}

void wait_until(auto&& condition) {
    auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition()) {
        VERIFY(std::chrono::steady_clock::now() < deadline);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

std::vector<std::string> shell_command(const std::string& text) { return {"sh", "-c", text}; }

/// Of a file that another program is about to write.
std::string first_line_of(const std::filesystem::path& file) {
    std::string line;
    wait_until([&] { return static_cast<bool>(std::getline(std::ifstream(file), line)); });
    return line;
}

/// Answers the next question of a keyring, which finds this user by the name on the bus. The library that
/// asks people on GNOME has such a one for tests; its headers would bring all of GTK along.
std::string user_who_knows(const char* password) {
    static void* const library = ::dlopen("libgcr-base-3.so.1", RTLD_NOW);
    VERIFY(library);
    static const auto start =
        reinterpret_cast<const char* (*)()>(::dlsym(library, "gcr_mock_prompter_start"));
    static const auto expect = reinterpret_cast<void (*)(const char*, const char*, ...)>(
        ::dlsym(library, "gcr_mock_prompter_expect_password_ok"));
    VERIFY(start && expect);
    static const std::string name = start();
    expect(password, nullptr);
    return name;
}

} // namespace

ChildProcess::ChildProcess(const std::vector<std::string>& command, const std::string& input) {
    std::array<int, 2> pipe{};
    VERIFY(::pipe(pipe.data()) == 0);
    std::vector<char*> arguments;
    arguments.reserve(command.size() + 1);
    for (const auto& word : command)
        arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);

    m_id = ::fork();
    VERIFY(m_id >= 0);
    if (m_id == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::dup2(pipe[0], STDIN_FILENO);
        ::close(pipe[0]);
        ::close(pipe[1]);
        int nowhere = ::open("/dev/null", O_WRONLY);
        ::dup2(nowhere, STDOUT_FILENO);
        ::dup2(nowhere, STDERR_FILENO);
        ::execvp(arguments[0], arguments.data());
        ::_exit(127);
    }
    ::close(pipe[0]);
    VERIFY(::write(pipe[1], input.data(), input.size()) == static_cast<ssize_t>(input.size()));
    ::close(pipe[1]);
}

ChildProcess::~ChildProcess() {
    ::kill(m_id, SIGTERM);
    ::waitpid(m_id, nullptr, 0);
}

TestScreen::TestScreen() {
    const auto number = m_folder.path() / "number", ready = m_folder.path() / "ready";
    m_screen.emplace(
        shell_command("exec Xvfb -screen 0 1280x1024x24 -nolisten tcp -displayfd 3 3>" + number.native()),
        "");
    const auto display = ':' + first_line_of(number);
    ::setenv("DISPLAY", display.c_str(), 1);
    m_manager.emplace(shell_command("exec openbox --startup 'sh -c \"echo 1 >" + ready.native() + "\"'"), "");
    first_line_of(ready);
    ::setenv("QT_QPA_PLATFORM", "xcb", 1);
}

void use_private_session_bus() {
    static const TemporaryFolder folder;
    static const auto bus = [] {
        std::string configuration = bus_configuration;
        configuration.replace(configuration.find("FOLDER"), 6, folder.path().native());
        std::ofstream(folder.path() / "bus.conf") << configuration;
        auto address_file = folder.path() / "address";
        auto daemon = std::make_unique<ChildProcess>(
            std::vector<std::string>{
                "sh", "-c", "exec dbus-daemon --nofork --config-file=\"$0\" --print-address=3 3>\"$1\"",
                folder.path() / "bus.conf", address_file},
            "");
        const auto address = first_line_of(address_file);
        ::setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
        return daemon;
    }();
}

TestKeyring::TestKeyring() { use_private_session_bus(); }

void TestKeyring::start(State state) {
    stop();
    auto home = m_home.path().native();
    std::vector<std::string> command{"env", "HOME=" + home, "XDG_DATA_HOME=" + home};
    if (state == State::Guarded)
        command.push_back("GNOME_KEYRING_TEST_PROMPTER=" + user_who_knows(password));
    command.insert(command.end(), {"gnome-keyring-daemon", "--foreground", "--components=secrets",
                                   "--control-directory=" + home});
    if (state == State::Unlocked)
        command.emplace_back("--unlock");
    m_daemon.emplace(command, state == State::Unlocked ? password : "");
    wait_until([] { return is_owned(secret_service); });
}

void TestKeyring::stop() {
    m_daemon.reset();
    wait_until([] { return !is_owned(secret_service); });
}

void TestKeyring::forget_everything() {
    stop();
    std::filesystem::remove_all(m_home.path() / "keyrings");
}

} // namespace velmo
