#pragma once
#include "app/settings/settings.h"
#include "platform/desktop/program_entries.h"

#include <QObject>
#include <QThreadPool>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// velmo's integration with this PC: its entries in the app menu and the login items, and what the close
/// button does. In script runs, changes to the desktop are only reported, not made.
class ThisPc : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program has it")
    Q_PROPERTY(bool inMenu READ in_menu NOTIFY changed)
    Q_PROPERTY(bool opensAtLogin READ opens_at_login NOTIFY changed)
    /// Closing the window leaves velmo running in the tray.
    Q_PROPERTY(bool keepsRunning READ keeps_running NOTIFY changed)
    Q_PROPERTY(bool hasTray READ has_tray NOTIFY changed)
    /// The server host that the next start will use.
    Q_PROPERTY(QString serverHost READ server_host NOTIFY changed)
    Q_PROPERTY(QString usualServerHost READ usual_server_host CONSTANT)
    /// The result of changing the server host, as text for the user. Empty if there was no change.
    Q_PROPERTY(QString serverHint READ server_hint NOTIFY changed)
    /// The server host of this run.
    Q_PROPERTY(QString server READ server CONSTANT)
    Q_PROPERTY(QString website READ website CONSTANT)
    /// Whether the self-test could start, as text for the user. Empty if nobody has started it.
    Q_PROPERTY(QString selfTestHint READ self_test_hint NOTIFY changed)

public:
    /// `settings` and `folder` are those of the main account. `server` is the address currently in use.
    ThisPc(Settings& settings, std::filesystem::path folder, std::string server, ProgramEntries entries,
           bool scripted);

    bool in_menu() const { return !m_settings->prefs().off_this_pc; }
    bool opens_at_login() const { return m_opens_at_login; }
    bool keeps_running() const { return !m_settings->prefs().quit_on_close; }
    bool has_tray() const { return m_has_tray; }
    void set_tray(bool there);
    QString server_host() const;
    QString usual_server_host() const;
    const QString& server_hint() const { return m_server_hint; }
    const QString& server() const { return m_server; }
    QString website() const;
    const QString& self_test_hint() const { return m_self_test_hint; }

    /// Updates velmo's entry in the app menu, unless the user has removed it.
    void refresh_menu();

    Q_INVOKABLE void addToMenu();
    /// Also removes velmo from the login items.
    Q_INVOKABLE void removeFromMenu();
    Q_INVOKABLE void setOpensAtLogin(bool on);
    Q_INVOKABLE void setKeepsRunning(bool on);
    Q_INVOKABLE void setServerHost(const QString& typed);
    Q_INVOKABLE void openWebsite() const;
    Q_INVOKABLE void forgetServerHint() { show_server_hint({}); }
    /// Starts the self-test as a separate velmo process with its own window.
    Q_INVOKABLE void runSelfTest();
    Q_INVOKABLE void forgetSelfTestHint() { show_self_test_hint({}); }
    /// Checks whether velmo still opens at login: the user may have changed that in the desktop's settings.
    Q_INVOKABLE void lookForLoginItem();

Q_SIGNALS:
    void changed();
    /// Carries the result of a change, as text for the user.
    void noticed(const QString& text);

private:
    using Outcome = ProgramEntries::Result<void>;
    template <class Result>
    void run(std::function<Result(const ProgramEntries&)> work, std::function<void(const Result&)> then);
    void take_removal(const Outcome& removed);
    void take_addition(const Outcome& added);
    void show_server_hint(const QString& hint);
    void show_self_test_hint(const QString& hint);
    bool start_self_test() const;

    Settings* m_settings;
    std::filesystem::path m_folder;
    std::string m_server_address;
    ProgramEntries m_entries;
    bool m_scripted;
    bool m_opens_at_login = false;
    bool m_has_tray = false;
    QString m_server;
    QString m_server_hint;
    QString m_self_test_hint;
    QThreadPool m_worker; ///< a single thread, so that files are written in the order of the user's changes
};

} // namespace velmo
