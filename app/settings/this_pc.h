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

public:
    /// The settings are those of the main account.
    ThisPc(Settings& settings, ProgramEntries entries, bool scripted);

    bool in_menu() const { return !m_settings->prefs().off_this_pc; }
    bool opens_at_login() const { return m_opens_at_login; }
    bool keeps_running() const { return !m_settings->prefs().quit_on_close; }
    bool has_tray() const { return m_has_tray; }
    void set_tray(bool there);

    /// Brings the app menu up to date, unless the user wants velmo out of it.
    void refresh_menu();

    Q_INVOKABLE void addToMenu();
    /// Also from what opens at login.
    Q_INVOKABLE void removeFromMenu();
    Q_INVOKABLE void setOpensAtLogin(bool on);
    Q_INVOKABLE void setKeepsRunning(bool on);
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

    Settings* m_settings;
    ProgramEntries m_entries;
    bool m_scripted;
    bool m_opens_at_login = false;
    bool m_has_tray = false;
    QThreadPool m_worker; ///< of one thread: the files are written in the order of the user's wishes
};

} // namespace velmo
