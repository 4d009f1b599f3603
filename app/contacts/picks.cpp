#include "app/contacts/picks.h"

namespace velmo {

void Picks::toggle(const QString& account) {
    if (!m_accounts.removeOne(account) && !is_full())
        m_accounts += account;
    Q_EMIT changed();
}

void Picks::drop(const QString& account) {
    if (m_accounts.removeOne(account))
        Q_EMIT changed();
}

} // namespace velmo
