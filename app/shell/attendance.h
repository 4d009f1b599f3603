#pragma once
#include "app/lock/auto_lock.h"
#include "app/shell/shell.h"
#include "platform/desktop/away_watch.h"
#include "platform/desktop/idle_watch.h"

namespace velmo {

/// Follows whether the user is there: locks velmo as they have chosen, before the PC falls asleep, and tells
/// their contacts when they have been idle for long. A script says itself when its user goes and comes.
class Attendance : public QObject {
    Q_OBJECT

public:
    Attendance(Shell& shell, bool scripted);

    void take(AutoLock::Event event);
    /// For scripts: what was a moment ago is so much longer ago.
    void let_time_pass(std::chrono::seconds time) { m_rules.let_time_pass(time); }

Q_SIGNALS:
    /// The user is back, and should find the lock screen.
    void greeting();

private:
    AutoLock::Situation situation() const;
    void follow_desktop();
    void look_again();
    void take_away(bool away);
    void tell_idle();

    Shell* m_shell;
    bool m_scripted;
    AutoLock m_rules;
    std::optional<AwayWatch> m_away;
    std::optional<IdleWatch> m_idle;
};

} // namespace velmo
