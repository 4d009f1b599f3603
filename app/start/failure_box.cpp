/*
 * Shows a failure from a separate process, whose arguments tie the functions together.
 * failure_box_command() supplies the option and the data folder, and the caller appends the
 * reason. is_failure_box() recognises that list, and run_failure_box() finds the same folder and
 * reason one place further on, because argv starts with the program's name.
 */
#include "app/start/failure_box.h"

#include "app/ui/theme.h"
#include "app/ui/window.h"
#include "platform/desktop/color_scheme.h"
#include "platform/desktop/session_bus.h"

#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickWindow>

#include <filesystem>

namespace velmo {

namespace {

constexpr auto option = "--failure-box";

} // namespace

std::vector<std::string> failure_box_command(const std::string& data_folder) {
    // The link leads to the running binary itself, whatever the working directory or PATH is.
    return {std::filesystem::read_symlink("/proc/self/exe"), option, data_folder};
}

bool is_failure_box(std::span<const std::string> arguments) {
    // Exactly option, folder and reason: without the reason the size is 2 and the answer is false.
    // This check is what makes argv[3] available in run_failure_box().
    return arguments.size() == 3 && arguments.front() == option;
}

QString failure_text(const QString& data_folder, const QString& reason) {
    if (!reason.contains("OpenGL"))
        return QString("velmo ran into a problem and has to close. What happened is in velmo.log, in velmo's "
                       "folder (%1).")
            .arg(data_folder);
    return "velmo can't open its window on this PC. It draws with OpenGL, which isn't available right now (a "
           "graphics driver missing or failing, or a remote desktop session without graphics).\n\n"
           "Update the graphics driver, or open velmo on the PC itself.\n\n"
           "Details: " +
           reason;
}

int run_failure_box(int argc, char** argv) {
    never_start_a_session_bus();
    const QGuiApplication application(argc, argv);
    // Draws in software, because the graphics may be what failed.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    prepare_windows();
    ColorScheme colors;
    colors.wait_for_first_answer(std::chrono::milliseconds(200));
    // Set once and not connected, so the box keeps this look if the desktop changes.
    theme().set_dark(colors.is_dark());

    QQmlEngine engine;
    const auto text = failure_text(QString::fromLocal8Bit(argv[2]), QString::fromLocal8Bit(argv[3]));
    const auto window = open_window(engine, "FailureBox", {{"text", text}});
    return window ? QGuiApplication::exec() : 1;
}

} // namespace velmo
