#include "app/lock/lock.h"

#include "core/log.h"
#include "messenger/own_account.h"
#include "platform/desktop/fingerprint.h"

#include <utility>

namespace velmo {

int Lock::timing() const {
    return static_cast<int>(m_main ? views::lock_timing(m_main->messenger()) : LockTiming::Immediately);
}

void Lock::set_accounts(AppModel* main, bool secret_open, bool secret_shown) {
    m_main = main;
    m_secret_open = secret_open;
    m_secret_shown = secret_shown;
    Q_EMIT changed();
}

void Lock::setTiming(int timing) {
    if (!m_main)
        return;
    when_done(operations::set_lock_timing(m_main->messenger(), static_cast<LockTiming>(timing)), this,
              [this](const Result<>& kept) {
                  if (!kept)
                      log::warn("velmo::shell", "lock timing: {}", kept.error().message());
                  Q_EMIT changed();
              });
}

void Lock::turnOffQuickUnlock() {
    m_locksmith->run(
        this, [](Vault& vault) { return vault.turn_off_quick_unlock(); },
        [this](const PinResult<void>&) { Q_EMIT changed(); });
}

void Lock::lookForFingerprint() {
    if (m_scripted) // scripts don't use the rest of the desktop
        return;
    find_fingerprint(this, [this](bool there) {
        if (std::exchange(m_knows_fingerprint, there) != there)
            Q_EMIT changed();
    });
}

} // namespace velmo
