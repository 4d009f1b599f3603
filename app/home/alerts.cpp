#include "app/home/alerts.h"

#include "app/locale/texts.h"
#include "platform/sound/player.h"

namespace velmo {
namespace {

const QString requests = "requests";

} // namespace

Alerts::Alerts(Home& home, Notifications& desktop) : m_home(&home), m_desktop(&desktop) {
    connect(home.app(), &AppModel::messageArrived, this, &Alerts::take);
    connect(home.app(), &AppModel::chatsChanged, this, &Alerts::take_back_what_is_done);
    connect(home.app(), &AppModel::contactsChanged, this, &Alerts::take_back_what_is_done);
    connect(
        &desktop, &Notifications::activated, this,
        [this](const QString& tag, const QString&, const QString& token) { follow(tag, token.toUtf8()); });
    connect(&desktop, &Notifications::not_shown, this, &Alerts::show_in_window);
}

void Alerts::take(const events::MessageArrived& message) {
    const QString chat = QString::fromStdString(message.open);
    const ChatEntry* known = m_home->app()->chat(message.open);
    if (message.do_not_disturb || (known && known->muted) || (!message.request && is_seen(chat)))
        return;
    const QString place = message.request || chat.isEmpty() ? requests : chat;
    const QString tag = place + '|' + QString::fromStdString(message.message);
    const QString title = QString::fromStdString(message.title);
    const QString body = QString::fromStdString(message.body);
    m_alerts[tag] = {.place = place, .line = in_its_own_direction(title) + ": " + body.simplified()};
    m_desktop->show({.tag = tag, .title = title, .body = body});
    Q_EMIT shown(place, title, body);
    sound_player().play(OwnSound::Message);
}

/// The user looks at that chat.
bool Alerts::is_seen(const QString& chat) const {
    return m_home->watched() && m_home->visible_chat() == chat;
}

bool Alerts::is_done(const QString& place) const {
    if (place == requests)
        return m_home->app()->requests().empty() && m_home->app()->invites().empty();
    const ChatEntry* chat = m_home->app()->chat(place.toStdString());
    return !chat || chat->unread == 0;
}

void Alerts::take_back_what_is_done() {
    std::erase_if(m_alerts, [this](const auto& alert) {
        const bool done = is_done(alert.second.place);
        if (done)
            m_desktop->remove(alert.first);
        return done;
    });
}

/// Also one that isn't known any more: the user may click while it is being taken back.
void Alerts::follow(const QString& tag, const QByteArray& activation_token) {
    const QString place = tag.section('|', 0, 0);
    if (place != requests) {
        if (!m_home->app()->chat(place.toStdString()))
            return;
        m_home->openChat(place);
    } else if (m_home->page() != Home::Requests) {
        m_home->openPage(Home::Requests);
    }
    Q_EMIT followed(activation_token);
}

/// This desktop shows no notifications. What stands in the open chat needs none here, and the line would
/// cover it.
void Alerts::show_in_window(const QString& tag) {
    const auto alert = m_alerts.find(tag);
    if (alert != m_alerts.end() && alert->second.place != m_home->visible_chat())
        m_home->showNotice(alert->second.line);
}

} // namespace velmo
