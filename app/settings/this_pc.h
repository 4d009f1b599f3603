#pragma once
#include "app/settings/settings.h"
#include "platform/desktop/program_entries.h"

#include <QObject>
#include <QThreadPool>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// velmo as a part of this PC: its place in the app menu and among what opens when the user signs in, and
/// what its close button does. While a script works the window, changes to the desktop are only reported.
class ThisPc : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program has it")
    Q_PROPERTY(bool inMenu READ in_menu NOTIFY changed)
    Q_PROPERTY(bool opensAtLogin READ opens_at_login NOTIFY changed)
    /// Closing the window leaves velmo running in the tray.
    Q_PROPERTY(bool keepsRunning READ keeps_running NOTIFY changed)
    Q_PROPERTY(bool hasTray READ has_tray NOTIFY changed)
    /// That of the next start.
    Q_PROPERTY(QString serverHost READ server_host NOTIFY changed)
    Q_PROPERTY(QString usualServerHost READ usual_server_host CONSTANT)
    /// What became of another host, in words for the user. Empty without one.
    Q_PROPERTY(QString serverNote READ server_note NOTIFY changed)
    /// That of this run.
    Q_PROPERTY(QString server READ server CONSTANT)
    Q_PROPERTY(QString website READ website CONSTANT)
    /// What became of the self-test's start, in words for the user. Empty without one.
    Q_PROPERTY(QString selfTestNote READ self_test_note NOTIFY changed)

public:
    /// The settings and their folder are those of the main account. The server is the address that velmo uses
    /// now.
    ThisPc(Settings& settings, std::filesystem::path folder, std::string server, ProgramEntries entries,
           bool scripted);

    bool in_menu() const { return !m_settings->prefs().off_this_pc; }
    bool opens_at_login() const { return m_opens_at_login; }
    bool keeps_running() const { return !m_settings->prefs().quit_on_close; }
    bool has_tray() const { return m_has_tray; }
    void set_tray(bool there);
    QString server_host() const;
    QString usual_server_host() const;
    const QString& server_note() const { return m_server_note; }
    const QString& server() const { return m_server; }
    QString website() const;
    const QString& self_test_note() const { return m_self_test_note; }

    /// Brings the app menu up to date, unless the user wants velmo out of it.
    void refresh_menu();

    Q_INVOKABLE void addToMenu();
    /// Also from what opens at login.
    Q_INVOKABLE void removeFromMenu();
    Q_INVOKABLE void setOpensAtLogin(bool on);
    Q_INVOKABLE void setKeepsRunning(bool on);
    Q_INVOKABLE void setServerHost(const QString& typed);
    Q_INVOKABLE void openWebsite() const;
    Q_INVOKABLE void forgetServerNote() { note_server({}); }
    /// Starts a second velmo, which does nothing else and has a window of its own.
    Q_INVOKABLE void runSelfTest();
    Q_INVOKABLE void forgetSelfTestNote() { note_self_test({}); }
    /// The user may have changed that in the desktop's own settings.
    Q_INVOKABLE void lookForLoginItem();

Q_SIGNALS:
    void changed();
    /// How something went, in words for the user.
    void noticed(const QString& text);

private:
    using Outcome = ProgramEntries::Result<void>;
    template <class Result>
    void run(std::function<Result(const ProgramEntries&)> work, std::function<void(const Result&)> then);
    void take_removal(const Outcome& removed);
    void take_addition(const Outcome& added);
    void note_server(const QString& note);
    void note_self_test(const QString& note);
    bool start_self_test() const;

    Settings* m_settings;
    std::filesystem::path m_folder;
    std::string m_server_address;
    ProgramEntries m_entries;
    bool m_scripted;
    bool m_opens_at_login = false;
    bool m_has_tray = false;
    QString m_server;
    QString m_server_note;
    QString m_self_test_note;
    QThreadPool m_worker; ///< of one thread: the files are written in the order of the user's wishes
};

} // namespace velmo
