#include "app/selftest/self_test_program.h"
#include "app/start/crash.h"
#include "app/start/failure_box.h"
#include "app/start/log_file.h"
#include "app/start/program.h"
#include "app/start/termination.h"
#include "app/ui/press_guard.h"
#include "app/ui/window.h"
#include "core/print.h"
#include "platform/desktop/log_out.h"
#include "platform/desktop/session_bus.h"

#include <QGuiApplication>

#include <cerrno>

int main(int argc, char** argv) {
    using namespace velmo;
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    if (is_failure_box(arguments))
        return run_failure_box(argc, argv);

    const auto options = read_options(arguments);
    if (!options) {
        print(stderr, "{}\n", options.error());
        return 101;
    }

    if (options->self_test)
        return run_self_test(argc, argv, *options);

    const auto& folder = options->data_folder;
    auto instance = Instance::acquire(folder);
    if (!instance && instance.error().number == EWOULDBLOCK) {
        call_running_instance(folder, process_environment("XDG_ACTIVATION_TOKEN").value_or(""));
        print(stderr, "velmo is already running for {} (its window was asked to come forward).\n",
              folder.native());
        return 0;
    }

    start_log(folder);
    report_crashes(folder / "velmo.log");

    never_start_a_session_bus();
    const QGuiApplication application(argc, argv);
    if (!options->scripted())
        tell_of_crashes_by(failure_box_command(folder));
    if (!options->person.empty())
        QGuiApplication::setApplicationDisplayName(QString::fromStdString(options->person));
    prepare_windows();
    guard_presses(*qGuiApp);
    const LogOut log_out;
    QObject::connect(&log_out, &LogOut::begun, qGuiApp, &QCoreApplication::quit);
    Program program(*options, std::move(instance));
    program.start();
    // Until here, a signal ends velmo at once: Qt can't be told to quit before this, and nobody has written
    // yet.
    const Termination termination;
    return QGuiApplication::exec();
}
