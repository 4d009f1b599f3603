#include "app/home/home.h"

#include "app/model/window_thread.h"

#include <QMetaEnum>

namespace velmo {

Home::Home(AppModel& app) : m_app(&app) {
    if (app.my_name().isEmpty())
        ask_for_a_name();
    connect(&app, &AppModel::chatRemoved, this, [this](const QString& chat) {
        if (chat == m_chat)
            set_chat({});
    });
    m_notice_time.setSingleShot(true);
    m_notice_time.setInterval(std::chrono::seconds(3));
    connect(&m_notice_time, &QTimer::timeout, this, [this] {
        m_notice.clear();
        Q_EMIT noticeChanged();
    });
}

QString Home::page_file() const {
    return m_page == NoPage ? QString()
                            : QMetaEnum::fromType<Page>().valueToKey(m_page) + QString("Page.qml");
}

void Home::openPage(Page page, const QString& text) {
    if (!m_onboarding)
        set_page(page, text);
}

void Home::togglePage(Page page) {
    if (m_page == page)
        closePage();
    else
        openPage(page);
}

void Home::closePage() {
    if (m_page != NoPage)
        set_page(NoPage, {});
}

void Home::openChat(const QString& chat, const QString& message) {
    set_chat(chat);
    closePage();
    if (!message.isEmpty())
        Q_EMIT messageWanted(message);
}

void Home::openChatWith(const QString& account) {
    when_done(m_app->messenger().direct_chat(account.toStdString()), this, [this](Result<std::string> chat) {
        if (chat)
            openChat(QString::fromStdString(*chat));
        else
            showNotice("Couldn't start that chat.");
    });
}

void Home::showNotice(const QString& text) {
    m_notice = text;
    m_notice_time.start();
    Q_EMIT noticeChanged();
}

void Home::set_page(Page page, const QString& text) {
    m_page = page;
    m_page_text = text;
    Q_EMIT pageChanged();
    Q_EMIT visibleChatChanged();
}

void Home::set_chat(const QString& chat) {
    if (m_chat == chat)
        return;
    m_chat = chat;
    Q_EMIT chatChanged();
    Q_EMIT visibleChatChanged();
}

void Home::ask_for_a_name() {
    m_onboarding = new Onboarding(*m_app, this);
    connect(m_onboarding, &Onboarding::done, this, [this] {
        std::exchange(m_onboarding, nullptr)->deleteLater();
        Q_EMIT onboardingChanged();
    });
}

} // namespace velmo
