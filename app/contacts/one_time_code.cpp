#include "app/contacts/one_time_code.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "messenger/contacts.h"

namespace velmo {

using namespace std::chrono_literals;

OneTimeCode::OneTimeCode(QObject* parent) : QObject(parent) {
    connect(&m_check, &QTimer::timeout, this, &OneTimeCode::check);
}

void OneTimeCode::componentComplete() {
    connect(m_app, &AppModel::passRedeemed, this, &OneTimeCode::take_redeemed);
    m_check.start(5s);
    renew();
}

void OneTimeCode::check() {
    if (m_link.isEmpty())
        return renew();
    switch (views::one_time_link(m_app->messenger(), m_link.toStdString())) {
    case OneTimeLink::Open:
        if (!m_age.hasExpired(std::chrono::milliseconds(9min).count()))
            return;
        break;
    case OneTimeLink::Used:
        m_outcome = "The last code was used. This is a new one.";
        break;
    case OneTimeLink::RanOut: // for example while the PC slept
        m_outcome = "The last code ran out. This is a new one.";
        break;
    }
    renew();
}

/// Keeps the old code on screen until there is a new one.
void OneTimeCode::renew() {
    if (std::exchange(m_renewing, true))
        return;
    when_done(operations::new_one_time_link(m_app->messenger()), this,
              [this](const Result<std::string>& link) {
                  m_renewing = false;
                  if (!link)
                      return;
                  m_link = QString::fromStdString(*link);
                  m_age.start();
                  Q_EMIT changed();
              });
}

void OneTimeCode::take_redeemed(const QString& account) {
    const auto person = views::person(m_app->messenger(), account.toStdString());
    const QString name = one_line(person ? person->display_name : "");
    const QString shown = name.isEmpty() ? "someone" : in_its_own_direction(name);
    m_outcome = QString("%1 used the last code. This is a new one.").arg(shown);
    renew();
    Q_EMIT used(shown);
}

} // namespace velmo
