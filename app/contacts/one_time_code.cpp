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
    constexpr auto valid = 10min;
    constexpr auto replaced = 9min;
    if (m_link.isEmpty())
        return renew();
    const auto age = std::chrono::milliseconds(m_age.elapsed());
    const bool open = views::one_time_link_open(m_app->messenger(), m_link.toStdString());
    if (open && age < replaced)
        return;
    if (!open)
        m_note = age < valid ? "The last code was used. This is a new one."
                             : "The last code ran out. This is a new one.";
    renew();
}

/// The old one stays on screen until the next is sure to work.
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
    m_note = QString("%1 used the last code. This is a new one.").arg(shown);
    renew();
    Q_EMIT used(shown);
}

} // namespace velmo
