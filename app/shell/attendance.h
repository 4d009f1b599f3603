#pragma once
#include "app/lock/auto_lock.h"
#include "app/shell/shell.h"
#include "platform/desktop/away_watch.h"
#include "platform/desktop/idle_watch.h"

namespace velmo {

/// Watches whether the user is at the PC. Locks velmo as chosen in the settings, in time before the PC
/// sleeps, and tells contacts when the user has been idle for long. In a script run, the script says when the
/// user goes and comes back.
class Attendance : public QObject {
    Q_OBJECT

public:
    Attendance(Shell& shell, bool scripted);

    void on(AutoLock::Event event);
    /// For scripts: acts as if this much time had passed.
    void let_time_pass(std::chrono::seconds time) { m_rules.let_time_pass(time); }

Q_SIGNALS:
    /// The user is back, and the window should come forward with the lock screen.
    void greeting();

private:
    AutoLock::Situation situation() const;
    void follow_desktop();
    void look_again();
    void on_away_changed(bool away);
    void tell_idle();

    Shell* m_shell;
    bool m_scripted;
    AutoLock m_rules;
    std::optional<AwayWatch> m_away;
    std::optional<IdleWatch> m_idle;
};

} // namespace velmo
