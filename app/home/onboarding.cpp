#include "app/home/onboarding.h"

#include "app/model/window_thread.h"

namespace velmo {

void Onboarding::submit(const QString& name) {
    const QString trimmed = name.trimmed();
    if (trimmed.isEmpty() || m_busy)
        return;
    m_busy = true;
    Q_EMIT changed();
    when_done(m_app->messenger().set_name(trimmed.toStdString()), this, [this](const Result<>& saved) {
        m_busy = false;
        m_error =
            saved ? QString() : "Couldn't save your name: " + QString::fromStdString(saved.error().message());
        Q_EMIT changed();
        if (!saved)
            return;
        m_app->messenger().start();
        Q_EMIT done();
    });
}

} // namespace velmo
