#include "app/start/program.h"

#include "app/settings/server_host.h"
#include "app/start/failure_box.h"
#include "app/start/timed_steps.h"
#include "app/ui/window.h"
#include "core/log.h"
#include "core/print.h"

#include <QGuiApplication>
#include <QProcess>
#include <QQmlComponent>
#include <QTimer>

#include <chrono>

namespace velmo {

namespace {

constexpr auto component = "velmo";

} // namespace

Program::Program(StartOptions options, FileResult<Instance> instance)
    : m_options(std::move(options)), m_instance(std::move(instance)), m_settings(m_options.data_folder) {}

void Program::start() {
    read_ahead("MainWindow");
    m_appearance.emplace(m_options.appearance);
    if (!m_instance) {
        log::error(component, "can't use the account folder: {}", m_instance.error().text());
        return open_trouble_window(folder_trouble(m_instance.error(), m_options.data_folder));
    }
    m_show_port = std::make_unique<ShowPort>(m_instance->take_show_port());
    connect(m_show_port.get(), &ShowPort::show_requested, this, &Program::come_forward);
    open_account();
}

void Program::open_account() {
    const auto server = m_options.server.value_or(server_url_of(m_settings.prefs().server_host.value_or("")));
    m_shell = std::make_unique<Shell>(Shell::Place{{m_options.data_folder, server, m_options.downloads},
                                                   m_options.scripted(),
                                                   m_options.update_url},
                                      m_settings);
    read_ahead(m_shell->locks().has_pin() ? "LockView" : "HomeView");
    connect(m_shell.get(), &Shell::viewChanged, this, [this] {
        if (!m_main_window)
            return;
        m_main_window->life().begin(m_options.background);
        log_first_picture();
        run_script();
    });
    connect(m_shell.get(), &Shell::failed, this, [this](const std::optional<StoreError>& error) {
        const auto trouble = account_trouble(error, m_options.data_folder);
        if (auto* lock_screen = m_shell->lock_screen())
            lock_screen->show_open_failure(trouble.text);
        else
            open_trouble_window(trouble);
    });
    m_shell->open();
    m_shell->pc().refresh_menu();

    if (!make_window("MainWindow", {{"shell", QVariant::fromValue(m_shell.get())}}))
        return;
    QGuiApplication::setQuitOnLastWindowClosed(false); // the main window decides when to quit
    m_place = std::make_unique<WindowPlace>(*m_window, m_settings);
    m_main_window = std::make_unique<MainWindow>(*m_window, *m_shell, m_settings, m_options.scripted());
    prepare_fonts(); // while another thread still reads the files of the home
    // Most accounts open within this time, so the first thing the window shows is the home. It can take
    // longer, for example when the keyring waits for the user.
    QTimer::singleShot(std::chrono::milliseconds(400), m_main_window.get(),
                       [this] { m_main_window->life().begin(m_options.background); });
}

/// Begins to read a view and all that it uses on the QML engine's own thread, while this one opens the
/// account.
void Program::read_ahead(const QString& view) {
    m_read_ahead.push_back(
        std::make_unique<QQmlComponent>(&m_engine, view_file(view), QQmlComponent::Asynchronous));
}

/// './dev bench window' waits for this log line to measure the startup time. Switching between the two
/// accounts logs nothing, so that the log doesn't reveal that there are two.
void Program::log_first_picture() {
    // Between two accounts: one is closed, the next isn't open yet.
    if (!m_shell->home() && !m_shell->lock_screen())
        return;
    const std::string what = m_shell->home() ? "account" : "lock screen";
    if (std::exchange(m_last_shown, what) == what)
        return;
    connect(
        m_window.get(), &QQuickWindow::frameSwapped, this,
        [what] { log::info(component, "the window shows the {}", what); }, Qt::SingleShotConnection);
}

void Program::run_script() {
    if (!m_options.scripted() || m_script)
        return;
    m_script = std::make_unique<Script>(*m_main_window, m_options.steps);
    m_script->start();
}

void Program::open_trouble_window(const Trouble& trouble) {
    m_script.reset(); // the script drives the main window
    m_main_window.reset();
    m_place.reset();
    // Qt quits when the last window closes, so keep the old one until the new one exists.
    const auto old_window = std::move(m_window);
    m_trouble = std::make_unique<TroubleView>(trouble);
    if (!make_window("TroubleWindow", {{"trouble", QVariant::fromValue(m_trouble.get())}}))
        return;
    QGuiApplication::setQuitOnLastWindowClosed(true);
    show_in_the_middle(*m_window);
    run_timed_steps(*m_window, m_options.steps);
}

bool Program::make_window(const QString& name, const QVariantMap& properties) {
    auto hidden = properties;
    hidden.insert("visible", false);
    auto window = open_window(m_engine, name, hidden);
    if (!window) {
        fail(window.error());
        return false;
    }
    m_window = std::move(*window);
    connect(m_window.get(), &QQuickWindow::sceneGraphError, this,
            [this](QQuickWindow::SceneGraphError, const QString& reason) {
                fail("no OpenGL window: " + reason);
            });
    // Someone may be using this PC while a script runs, so don't take the focus.
    m_window->setProperty("_q_showWithoutActivating", m_options.scripted());
    return true;
}

/// Reports why the window can't open, and quits: velmo can't run without one.
void Program::fail(const QString& reason) {
    log::error(component, "the window can't open: {}", reason.toStdString());
    print(stderr, "velmo can't open its window: {}\n", reason.toStdString());
    if (!m_options.scripted()) {
        QStringList command;
        for (const auto& word : failure_box_command(m_options.data_folder))
            command << QString::fromStdString(word);
        QProcess::startDetached(command.takeFirst(), command << reason);
    }
    QMetaObject::invokeMethod(qApp, [] { QCoreApplication::exit(1); }, Qt::QueuedConnection);
}

void Program::come_forward(const QByteArray& activation_token) {
    if (m_options.scripted()) {
        std::puts(R"({"shown":true})");
        std::fflush(stdout);
    } else if (m_main_window) {
        m_main_window->come_forward(activation_token);
    } else if (m_window) {
        bring_forward(*m_window, activation_token);
    }
}

} // namespace velmo
