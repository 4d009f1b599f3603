#pragma once
#include "app/script/script.h"
#include "app/settings/settings.h"
#include "app/shell/main_window.h"
#include "app/shell/window_place.h"
#include "app/start/appearance.h"
#include "app/start/instance.h"
#include "app/start/options.h"
#include "app/start/show_port.h"
#include "app/start/trouble.h"

#include <QQmlEngine>
#include <QQuickWindow>

#include <memory>
#include <vector>

namespace velmo {

/// Runs the program from its first window to its last, once it has the data folder to itself.
class Program : public QObject {
    Q_OBJECT

public:
    Program(StartOptions options, FileResult<Instance> instance);

    /// Opens the account in the main window, or a window that explains why it can't be opened.
    void start();

private:
    void open_account();
    void read_ahead(const QString& view);
    void log_first_picture();
    void run_script();
    void open_trouble_window(const Trouble& trouble);
    /// Loads NAME.qml as the program's window, without showing it. Returns false if that fails.
    bool make_window(const QString& name, const QVariantMap& properties);
    void fail(const QString& reason);
    void come_forward(const QByteArray& activation_token);

    StartOptions m_options;
    FileResult<Instance> m_instance;
    Settings m_settings;
    std::optional<AppearanceChoice> m_appearance;
    std::unique_ptr<Shell> m_shell;
    std::unique_ptr<TroubleView> m_trouble;
    QQmlEngine m_engine;
    std::vector<std::unique_ptr<QQmlComponent>> m_read_ahead;
    std::unique_ptr<QQuickWindow> m_window;
    std::unique_ptr<WindowPlace> m_place;
    std::unique_ptr<MainWindow> m_main_window;
    std::unique_ptr<ShowPort> m_show_port;
    std::unique_ptr<Script> m_script;
    std::string m_last_shown;
};

} // namespace velmo
