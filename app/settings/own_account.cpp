#include "app/settings/own_account.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "messenger/contacts.h"
#include "messenger/own_account.h"

#include <QClipboard>
#include <QGuiApplication>

namespace velmo {

void OwnAccount::saveName(const QString& typed) {
    const QString name = typed.trimmed();
    if (is_blank(name) || name == m_app->my_name())
        return;
    when_done(operations::set_name(m_app->messenger(), name.toStdString()), this,
              [this](const Result<>& saved) {
                  if (!saved)
                      say("Couldn't save your name.");
              });
}

void OwnAccount::makeNewLink() {
    when_done(operations::new_contact_link(m_app->messenger()), this, [this](const Result<>& made) {
        say(made ? "Your old link and QR codes no longer work." : "Couldn't make a new link.");
    });
}

void OwnAccount::copyId() {
    QGuiApplication::clipboard()->setText(m_app->account());
    say("Account ID copied.");
}

int OwnAccount::notify_preview() const {
    return m_app ? static_cast<int>(views::notify_preview(m_app->messenger())) : 0;
}

void OwnAccount::setNotifyPreview(int preview) {
    when_done(operations::set_notify_preview(m_app->messenger(), static_cast<NotifyPreview>(preview)), this,
              [this](const Result<>& kept) {
                  if (!kept)
                      say("Couldn't change that.");
                  Q_EMIT notifyPreviewChanged();
              });
}

void OwnAccount::say(const QString& notice) {
    m_notice = notice;
    Q_EMIT noticeChanged();
}

} // namespace velmo
