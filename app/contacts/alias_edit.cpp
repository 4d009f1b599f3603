#include "app/contacts/alias_edit.h"

#include "app/locale/texts.h"
#include "messenger/contacts.h"

namespace velmo {

QString AliasEdit::hint() const {
    const QString hint = "Only you see this name.";
    return m_name.isEmpty()
               ? hint
               : hint + QString(" Leave it empty for theirs, %1.").arg(in_its_own_direction(m_name));
}

void AliasEdit::begin(const QString& account) {
    const auto person = views::person(m_actions->messenger(), account.toStdString());
    if (!person)
        return;
    m_account = account;
    m_name = one_line(person->name);
    m_text = QString::fromStdString(person->alias.value_or(""));
    Q_EMIT textChanged();
    Q_EMIT accountChanged();
}

void AliasEdit::finish(bool save) {
    const QString account = std::exchange(m_account, {});
    if (save && !account.isEmpty())
        m_actions->setAlias(account, m_text);
    Q_EMIT accountChanged();
}

} // namespace velmo
