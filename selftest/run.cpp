#include "selftest/run.h"

#include "core/base64url.h"
#include "core/secret.h"
#include "platform/files.h"
#include "selftest/checks.h"

#include <fmt/chrono.h>

#include <cerrno>
#include <sys/stat.h>

namespace velmo::selftest {
namespace {

namespace fs = std::filesystem;

/// Made new, for this user alone, and gone with everything in it when this goes.
class ThrowAwayFolder {
public:
    explicit ThrowAwayFolder(const fs::path& root)
        : m_path(root / ("velmo-selftest-" + b64url(random_bytes<12>()))) {
        std::error_code failed;
        fs::create_directories(root, failed);
        m_error = failed ? failed.value() : ::mkdir(m_path.c_str(), 0700) == 0 ? 0 : errno;
    }
    ThrowAwayFolder(const ThrowAwayFolder&) = delete;
    ThrowAwayFolder& operator=(const ThrowAwayFolder&) = delete;
    ~ThrowAwayFolder() {
        if (m_error == 0)
            (void)files::remove_folder(m_path);
    }

    const fs::path& path() const { return m_path; }
    int error() const { return m_error; }

private:
    fs::path m_path;
    int m_error = 0;
};

} // namespace

SelfTestReport run(const fs::path& temp_root, const std::string& server) {
    SelfTestReport report;
    auto& checks = report.checks;
    check_system(checks);
    if (const ThrowAwayFolder folder(temp_root); folder.error() == 0) {
        check_storage(folder.path(), checks);
        check_voice_notes(folder.path(), checks);
    } else {
        checks.add("temp folder", Outcome::Fail, {},
                   fmt::format("can't make one: {}", std::generic_category().message(folder.error())));
    }
    check_calls(checks);
    check_network(server, checks);
    report.when = fmt::format("{:%Y-%m-%d %H:%M} UTC", fmt::gmtime(std::time(nullptr)));
    report.engine = "0.1.0";
    return report;
}

} // namespace velmo::selftest
