#include "app/selftest/self_test_program.h"

#include "app/model/report.h"
#include "app/selftest/self_test.h"
#include "app/selftest/self_test_steps.h"
#include "app/settings/prefs.h"
#include "app/settings/server_host.h"
#include "app/start/appearance.h"
#include "app/start/crash.h"
#include "app/start/log_file.h"
#include "app/ui/press_guard.h"
#include "app/ui/window.h"
#include "core/log.h"
#include "core/print.h"
#include "platform/desktop/session_bus.h"

#include <QGuiApplication>
#include <QQmlEngine>
#include <QQuickWindow>

#include <cstdlib>

namespace velmo {
namespace {

/// Exits at once, without waiting for checks that hang.
[[noreturn]] void end(SelfTest::Status status) {
    selftest::clean_up();
    std::fflush(stdout);
    std::_Exit(status);
}

/// Quits normally once the test is done, because Qt hands a copied report to the desktop's clipboard only
/// then. Before that the checks may still be using Qt, so the process exits at once.
void close(const SelfTest& test) {
    if (!test.is_done())
        end(test.exit_status());
    QMetaObject::invokeMethod(qApp, [] { QCoreApplication::exit(); }, Qt::QueuedConnection);
}

void print_outcome(const selftest::SelfTestSummary& summary, bool scripted) {
    print(stdout, "{}", summary.text);
    std::fflush(stdout);
    if (scripted)
        report({{"selftest", json::Object{{"checks", std::uint64_t{summary.checks}},
                                          {"failures", std::uint64_t{summary.failures}},
                                          {"written", summary.written.has_value()}}}});
}

std::unique_ptr<QQuickWindow> open(QQmlEngine& engine, SelfTest& test, bool scripted) {
    auto window =
        open_window(engine, "SelfTestWindow", {{"test", QVariant::fromValue(&test)}, {"visible", false}});
    if (!window) {
        log::error("velmo::selftest", "self-test: the window can't open: {}", window.error().toStdString());
        end(test.exit_status());
    }
    (*window)->setProperty("_q_showWithoutActivating", scripted);
    show_in_the_middle(**window);
    if (!scripted)
        (*window)->requestActivate();
    return std::move(*window);
}

/// Returns when the window is closed.
SelfTest::Status show_self_test(int argc, char** argv, const StartOptions& options) {
    const QGuiApplication application(argc, argv);
    prepare_windows();
    guard_presses(*qGuiApp);
    const AppearanceChoice appearance(options.appearance);

    SelfTest test;
    QObject::connect(&test, &SelfTest::closed, &test, [&test] { close(test); });
    QObject::connect(&test, &SelfTest::changed, &test,
                     [&] { print_outcome(*test.summary(), options.scripted()); });
    const auto host = prefs::load(options.data_folder).server_host.value_or("");
    test.start(options.server.value_or(server_url_of(host)), options.data_folder);

    QQmlEngine engine;
    const auto window = open(engine, test, options.scripted());
    run_self_test_steps(test, options.steps);
    QGuiApplication::exec();
    if (!test.is_done())
        end(test.exit_status());
    return test.exit_status();
}

} // namespace

int run_self_test(int argc, char** argv, const StartOptions& options) {
    start_log_on_terminal();
    report_crashes("/dev/null"); // reports still go to standard error
    never_start_a_session_bus();
    end(show_self_test(argc, argv, options));
}

} // namespace velmo
