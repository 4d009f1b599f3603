#include "app/contacts/contact_adding.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "core/contact_link.h"
#include "messenger/contacts.h"

#include <QClipboard>
#include <QGuiApplication>

namespace velmo {
namespace {

QString outcome_of(const Person& added) {
    if (added.state != ContactState::Active)
        return "Request sent. It's in Requests until they accept.";
    const QString name = one_line(added.display_name);
    return "Added " + (name.isEmpty() ? "them" : in_its_own_direction(name));
}

QString reason_of(const MessengerError& error) {
    switch (error.kind()) {
    case MessengerError::BadLink:
        return "That isn't a contact link";
    case MessengerError::OwnLink:
        return "That's your own link";
    case MessengerError::Blocked:
        return "You blocked them. Unblock them in their Info first.";
    default:
        return "Couldn't add them";
    }
}

} // namespace

QString ContactAdding::own_link() {
    if (m_own_link.isEmpty() && m_app)
        m_own_link = QString::fromStdString(views::own_contact_link(m_app->messenger()).value_or(""));
    return m_own_link;
}

bool ContactAdding::is_link() const { return parse_contact_link(m_text.trimmed().toStdString()).has_value(); }

void ContactAdding::copyOwnLink() {
    QGuiApplication::clipboard()->setText(own_link());
    answer("Link copied");
}

void ContactAdding::add() {
    if (is_blank())
        return;
    when_done(operations::add_contact(m_app->messenger(), m_text.trimmed().toStdString()), this,
              [this, text = m_text](const Result<Person>& added) {
                  if (added && m_text == text) { // the user may have entered the next one already
                      m_text.clear();
                      Q_EMIT textChanged();
                  }
                  answer(added ? outcome_of(*added) : reason_of(added.error()));
                  if (!added || added->state == ContactState::Active)
                      return;
                  m_asked = QString::fromStdString(added->account);
                  connect(m_app, &AppModel::contactsChanged, this, &ContactAdding::hear_of,
                          Qt::UniqueConnection);
              });
}

/// Somebody may accept while the status still says that they haven't.
void ContactAdding::hear_of(const QString& account) {
    if (account != m_asked)
        return;
    const auto person = views::person(m_app->messenger(), account.toStdString());
    if (!person || person->state != ContactState::Active)
        return;
    m_asked.clear();
    m_status = outcome_of(*person);
    Q_EMIT statusChanged();
}

void ContactAdding::answer(const QString& status) {
    m_status = status;
    m_asked.clear();
    Q_EMIT statusChanged();
    Q_EMIT answered();
}

} // namespace velmo
