#include "app/shell/attendance.h"

#include "app/model/report.h"

namespace velmo {
namespace {

constexpr auto idle_after = std::chrono::minutes(10);

const char* name_of(AutoLock::Event event) {
    switch (event) {
    case AutoLock::Event::Away:
        return "WindowsLocked";
    case AutoLock::Event::Back:
        return "WindowsBack";
    case AutoLock::Event::Hidden:
        return "Hidden";
    }
    return "";
}

const char* name_of(LockTiming timing) {
    switch (timing) {
    case LockTiming::Immediately:
        return "windows-locks";
    case LockTiming::OneMinute:
        return "one-minute";
    case LockTiming::OnRestart:
        return "restart";
    }
    return "";
}

} // namespace

Attendance::Attendance(Shell& shell, bool scripted) : m_shell(&shell), m_scripted(scripted) {
    if (!scripted)
        follow_desktop();
}

void Attendance::follow_desktop() {
    m_away.emplace();
    connect(&*m_away, &AwayWatch::changed, this, &Attendance::on_away_changed);
    // The user may go away just when a PIN is set or an account opens.
    connect(&m_shell->locks(), &Lock::changed, this, [this] {
        m_shell->set_away(m_away->away());
        look_again();
    });
    // A call keeps velmo from locking, and may end after the user has gone away.
    connect(m_shell, &Shell::callChanged, this, &Attendance::look_again, Qt::QueuedConnection);
    m_idle.emplace(idle_after);
    connect(&*m_idle, &IdleWatch::changed, this, &Attendance::tell_idle);
    connect(m_shell, &Shell::viewChanged, this, [this] {
        if (m_idle->idle())
            tell_idle();
    });
}

void Attendance::look_again() {
    if (m_away->away() && m_shell->home())
        on(AutoLock::Event::Away);
}

void Attendance::on_away_changed(bool away) {
    m_shell->set_away(away);
    on(away ? AutoLock::Event::Away : AutoLock::Event::Back);
    if (!away)
        return;
    m_shell->when_closed([](Vault&) { return true; },
                         [away = QPointer(&*m_away)](bool) {
                             if (away)
                                 away->let_sleep();
                         });
}

AutoLock::Situation Attendance::situation() const {
    return {.pin = m_shell->locks().has_pin(),
            .locked = m_shell->lock_screen() != nullptr,
            .in_call = m_shell->in_call(),
            .secret_account = m_shell->secret_home() != nullptr,
            .timing = static_cast<LockTiming>(m_shell->locks().timing())};
}

void Attendance::on(AutoLock::Event event) {
    const auto now = situation();
    if (m_scripted)
        report({{"auto-lock", name_of(event)}, {"pin", now.pin}, {"setting", name_of(now.timing)}});
    const auto decision = m_rules.decide(event, now);
    if (decision.lock)
        m_shell->lock();
    if (decision.come_forward)
        Q_EMIT greeting();
}

/// Tells only the main account's contacts. The secret account reveals nothing about its user by itself.
void Attendance::tell_idle() {
    if (auto* home = m_shell->main_home())
        operations::set_idle(home->app()->messenger(), m_idle->idle());
}

} // namespace velmo
