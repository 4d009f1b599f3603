/*
 * Saves the name that a new user submits, and starts the messenger when that errand reports that
 * it is done.
 */
#include "app/home/onboarding.h"

#include "app/locale/texts.h"
#include "messenger/own_account.h"

namespace velmo {

Onboarding::Onboarding(AppModel& app, QObject* parent) : Errand(parent), m_app(&app) {
    connect(this, &Errand::done, this, [this] { m_app->messenger().start(); });
}

void Onboarding::submit(const QString& name) {
    // A second submission while the first is being saved is dropped.
    if (is_blank(name) || busy())
        return;
    run(operations::set_name(m_app->messenger(), name.toStdString()), [](const MessengerError& error) {
        return "Couldn't save your name: " + QString::fromStdString(error.message());
    });
}

} // namespace velmo
