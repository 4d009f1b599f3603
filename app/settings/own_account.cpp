#include "app/settings/own_account.h"

#include "app/model/window_thread.h"

namespace velmo {

void OwnAccount::saveName(const QString& typed) {
    const QString name = typed.trimmed();
    if (name.isEmpty() || name == m_app->my_name())
        return;
    when_done(m_app->messenger().set_name(name.toStdString()), this, [this](const Result<>& saved) {
        if (!saved)
            say("Couldn't save your name.");
    });
}

void OwnAccount::makeNewLink() {
    when_done(m_app->messenger().new_contact_link(), this, [this](const Result<>& made) {
        say(made ? "Your old link and QR codes no longer work." : "Couldn't make a new link.");
    });
}

void OwnAccount::say(const QString& notice) {
    m_notice = notice;
    Q_EMIT noticeChanged();
}

} // namespace velmo
