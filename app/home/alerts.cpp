#include "app/home/alerts.h"

#include "app/calls/call_stage.h"
#include "app/calls/calls.h"
#include "app/calls/running_call.h"
#include "app/files/file_texts.h"
#include "app/locale/texts.h"
#include "core/file_names.h"
#include "messenger/files.h"
#include "messenger/messages.h"
#include "platform/sound/player.h"

namespace velmo {
namespace {

const QString requests = "requests";
/// Prefix for the tags of saved files. No chat ID begins like this.
const QString saved = "saved";

/// The file's name and the last folders of its path.
QString place_of(const std::filesystem::path& path) {
    constexpr std::ptrdiff_t shown_folders = 3;
    const auto folder = path.parent_path().relative_path();
    QStringList names;
    const auto surplus =
        std::max(std::ptrdiff_t(0), std::distance(folder.begin(), folder.end()) - shown_folders);
    for (const auto& name : std::ranges::subrange(std::next(folder.begin(), surplus), folder.end()))
        names.push_back(QString::fromStdString(shown_file_name(name.native())));
    return QString::fromStdString(shown_file_name(path.filename().native())) + " · in " + names.join(" › ");
}

bool opens_as_program(const Messenger& messenger, const QString& file) {
    const auto details = views::file(messenger, file.toStdString());
    return details && is_program(QString::fromStdString(details->file.name));
}

/// Whether a call takes the space of the open chat.
bool is_covered_by_call(const Home& home) {
    const Calls* calls = home.calls();
    RunningCall* call = calls->call();
    return call && calls->shown() && call->stage()->expanded() &&
           (!call->state().in_chat || call->state().chat == home.chat());
}

/// Isolates the sender's name, so that it doesn't change the direction of the text after it.
QString body_of(const events::MessageArrived& message) {
    const QString body = QString::fromStdString(message.body);
    const QString sender = QString::fromStdString(message.sender_name);
    return body.startsWith(sender) ? in_its_own_direction(sender) + body.sliced(sender.size()) : body;
}

} // namespace

Alerts::Alerts(Home& home, Notifications& desktop)
    : m_home(&home), m_desktop(&desktop), m_calls(home, desktop) {
    connect(&m_calls, &CallAlerts::followed, this, &Alerts::followed);
    connect(home.app(), &AppModel::messageArrived, this,
            [this](const events::MessageArrived& message) { on(message); });
    home.app()->follow(this, [this](const events::FileSaved& file) { on(file); });
    connect(home.app(), &AppModel::chatsChanged, this, &Alerts::take_back_what_is_done);
    connect(home.app(), &AppModel::contactsChanged, this, &Alerts::take_back_what_is_done);
    connect(&home, &Home::visibleChatChanged, this, &Alerts::take_back_what_is_done);
    connect(&home, &Home::watchedChanged, this, &Alerts::take_back_what_is_done);
    connect(&home, &Home::pictureChanged, this, &Alerts::take_back_what_is_done);
    connect(&desktop, &Notifications::activated, this,
            [this](const QString& tag, const QString& action, const QString& token) {
                follow(tag, action, token.toUtf8());
            });
    connect(&desktop, &Notifications::not_shown, this, &Alerts::show_in_window);
    connect(&desktop, &Notifications::closed, this, [this](const QString& tag) { m_alerts.erase(tag); });
    connect(&home, &Home::visibleChatChanged, this, [this] {
        if (m_in_window.place == m_home->visible_chat() && m_in_window.line == m_home->notice())
            m_home->showNotice({});
    });
}

void Alerts::on(const events::MessageArrived& message) {
    const QString chat = QString::fromStdString(message.open);
    const ChatEntry* known = m_home->app()->chat(message.open);
    if (message.do_not_disturb || (known && known->muted) || (!message.request && is_seen(chat)))
        return;
    const QString place = message.request || chat.isEmpty() ? requests : chat;
    const QString tag = place + '|' + QString::fromStdString(message.message);
    const QString title = QString::fromStdString(message.title);
    const QString body = body_of(message);
    make_room();
    m_alerts[tag] = {.place = place,
                     .line = in_its_own_direction(title) + ": " + body.simplified(),
                     .unread = known && known->unread > 0,
                     .message = is_here(message.message) ? message.message : std::string(),
                     .number = ++m_count};
    m_desktop->show({.tag = tag, .title = title, .body = body});
    Q_EMIT shown(place, title, body);
    sound_player().play(OwnSound::Message);
}

void Alerts::on(const events::FileSaved& file) {
    const QString chat = QString::fromStdString(file.conversation);
    const ChatEntry* known = m_home->app()->chat(file.conversation);
    const bool do_not_disturb = m_home->app()->my_state() == PresenceDot::DoNotDisturb;
    if (do_not_disturb || (known && known->muted) || is_seen(chat))
        return;
    const QString title = known ? QString::fromStdString(known->title) : "velmo";
    const QString body = place_of(file.path);
    m_desktop->show({.tag = saved + '|' + chat + '|' + QString::fromStdString(file.file),
                     .title = title,
                     .body = body,
                     .buttons = {{"open", "Open"}, {"show", "Show in Folder"}}});
    Q_EMIT saved_file_shown(chat, title, body);
}

/// Some desktops keep them until they are clicked, and each change goes through all of them.
void Alerts::make_room() {
    constexpr std::size_t most = 100;
    if (m_alerts.size() < most)
        return;
    const auto oldest =
        std::ranges::min_element(m_alerts, {}, [](const auto& alert) { return alert.second.number; });
    m_desktop->remove(oldest->first);
    m_alerts.erase(oldest);
}

bool Alerts::is_here(const std::string& message) const {
    return views::message(m_home->app()->messenger(), message).has_value();
}

/// Whether the user is looking at the chat, and not at a picture or a call that fills the window.
bool Alerts::is_seen(const QString& chat) const {
    return m_home->watched() && m_home->visible_chat() == chat && !m_home->picture().isValid() &&
           !is_covered_by_call(*m_home);
}

/// Some alerts, such as those for reactions, leave nothing unread. They last until the user has looked at the
/// chat.
bool Alerts::is_done(Alert& alert) const {
    if (alert.place == requests)
        return m_home->app()->requests().empty() && m_home->app()->invites().empty();
    const ChatEntry* chat = m_home->app()->chat(alert.place.toStdString());
    const bool was_deleted = !alert.message.empty() && !is_here(alert.message);
    if (!chat || was_deleted)
        return true;
    if (chat->unread > 0) {
        alert.unread = true;
        return false;
    }
    return alert.unread || is_seen(alert.place);
}

void Alerts::take_back_what_is_done() {
    for (auto next = m_alerts.begin(); next != m_alerts.end();) {
        const auto alert = next++;
        if (!is_done(alert->second))
            continue;
        m_desktop->remove(alert->first);
        m_alerts.erase(alert);
    }
}

/// Also handles alerts that are no longer known, since the user may click one while it is being removed.
void Alerts::follow(const QString& tag, const QString& action, const QByteArray& activation_token) {
    if (m_calls.follow(tag, action, activation_token))
        return;
    const bool is_file = tag.startsWith(saved + '|');
    const QString place = tag.section('|', is_file, is_file);
    const QString file = is_file ? tag.section('|', 2) : QString();
    // The window asks before it opens a program, so it must be in front.
    if (action.isEmpty() || (action == "open" && opens_as_program(m_home->app()->messenger(), file)))
        go_to(place, activation_token);
    if (!action.isEmpty())
        Q_EMIT m_home->fileWanted(file, action == "show");
}

void Alerts::go_to(const QString& place, const QByteArray& activation_token) {
    if (place != requests) {
        if (!m_home->app()->chat(place.toStdString()))
            return;
        m_home->openChat(place);
    } else if (m_home->page() != Home::Requests) {
        m_home->openPage(Home::Requests);
    }
    Q_EMIT followed(activation_token);
}

/// Used if the desktop shows no notifications. The open chat needs no notice, which would only cover it.
void Alerts::show_in_window(const QString& tag) {
    auto alert = m_alerts.extract(tag);
    if (!alert || alert.mapped().place == m_home->visible_chat())
        return;
    m_in_window = std::move(alert.mapped());
    m_home->showNotice(m_in_window.line);
}

} // namespace velmo
