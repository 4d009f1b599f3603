#include "selftest/run.h"

#include "core/base64url.h"
#include "core/secret.h"
#include "platform/file_io.h"
#include "platform/sound/microphone.h"
#include "selftest/checks.h"

#include <fmt/chrono.h>

#include <cerrno>
#include <mutex>
#include <optional>
#include <sys/stat.h>

namespace velmo::selftest {
namespace {

namespace fs = std::filesystem;

/// The folder of the current run.
struct {
    std::mutex lock;
    std::optional<fs::path> path;
} folder_in_use;

/// Call this with the lock held. A check that is still running can make an attempt fail.
void remove_folder_in_use() {
    const auto path = std::exchange(folder_in_use.path, {});
    for (int tries = 0; path && tries < 10 && !files::remove_folder(*path); ++tries) {
    }
}

/// A new folder, accessible only to this user, that is deleted with its contents at the end of the scope.
class ThrowAwayFolder {
public:
    explicit ThrowAwayFolder(const fs::path& root)
        : m_path(root / ("velmo-selftest-" + b64url(random_bytes<12>()))) {
        std::error_code failed;
        fs::create_directories(root, failed);
        const std::lock_guard lock(folder_in_use.lock);
        m_error = failed ? failed.value() : ::mkdir(m_path.c_str(), 0700) == 0 ? 0 : errno;
        if (m_error == 0)
            folder_in_use.path = m_path;
    }
    ThrowAwayFolder(const ThrowAwayFolder&) = delete;
    ThrowAwayFolder& operator=(const ThrowAwayFolder&) = delete;
    ~ThrowAwayFolder() {
        const std::lock_guard lock(folder_in_use.lock);
        remove_folder_in_use();
    }

    const fs::path& path() const { return m_path; }
    int error() const { return m_error; }

private:
    fs::path m_path;
    int m_error = 0;
};

void check_devices(CheckList& checks, bool wanted) {
    if (wanted) {
        check_sound(checks);
        check_cameras(checks);
        check_screen(checks);
        return;
    }
    for (const auto* name : {"audio devices", "default microphone", "default speaker",
                             "sharing an app's sound", "cameras", "screen sharing"})
        checks.add(name, Outcome::Skip, {}, "synthetic audio and video (a test run): no device looked at");
}

} // namespace

void clean_up() {
    folder_in_use.lock.lock(); // never unlocked again, so that nobody creates another folder
    remove_folder_in_use();
}

SelfTestReport run(const fs::path& temp_root, const std::string& server) {
    SelfTestReport report;
    auto& checks = report.checks;
    const bool with_devices = !test_tone();
    check_system(checks);
    if (const ThrowAwayFolder folder(temp_root); folder.error() == 0) {
        check_storage(folder.path(), checks);
        check_voice_notes(folder.path(), checks);
        check_devices(checks, with_devices);
    } else {
        checks.add("temp folder", Outcome::Fail, {},
                   fmt::format("can't make one: {}", std::generic_category().message(folder.error())));
    }
    check_calls(checks, with_devices);
    check_network(server, checks);
    report.when = fmt::format("{:%Y-%m-%d %H:%M} UTC", fmt::gmtime(std::time(nullptr)));
    report.engine = "0.1.0";
    return report;
}

} // namespace velmo::selftest
