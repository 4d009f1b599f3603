#include "app/ui/window.h"
#include "platform/tests/desktop_session.h"

#include <QGuiApplication>

#include <fstream>
#include <gmock/gmock.h>

namespace velmo {

namespace {

/// A screen of this program's own with a window manager on it: only there do windows become active, minimised
/// or maximised.
class Desktop {
public:
    Desktop() {
        const auto number = m_folder.path() / "number", ready = m_folder.path() / "ready";
        m_screen.emplace(
            command("exec Xvfb -screen 0 1280x1024x24 -nolisten tcp -displayfd 3 3>" + number.native()), "");
        const auto display = ':' + first_line_of(number);
        ::setenv("DISPLAY", display.c_str(), 1);
        m_manager.emplace(command("exec openbox --startup 'sh -c \"echo 1 >" + ready.native() + "\"'"), "");
        first_line_of(ready);
        ::setenv("QT_QPA_PLATFORM", "xcb", 1);
    }

private:
    static std::vector<std::string> command(const std::string& text) { return {"sh", "-c", text}; }

    static std::string first_line_of(const std::filesystem::path& file) {
        std::string line;
        for (int tries = 0; tries < 1000 && !std::getline(std::ifstream(file), line); ++tries)
            ::usleep(10'000);
        VERIFY(!line.empty());
        return line;
    }

    TemporaryFolder m_folder;
    std::optional<ChildProcess> m_screen;
    std::optional<ChildProcess> m_manager;
};

} // namespace
} // namespace velmo

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    if (GTEST_FLAG_GET(list_tests))
        return RUN_ALL_TESTS();
    velmo::use_private_session_bus();
    const velmo::Desktop desktop;
    const QGuiApplication application(argc, argv);
    QGuiApplication::setQuitOnLastWindowClosed(false);
    velmo::prepare_windows();
    return RUN_ALL_TESTS();
}
