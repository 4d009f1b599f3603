#include "app/model/app_model.h"

#include "messenger/calls.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/own_account.h"

#include <QDateTime>

#include <algorithm>

namespace velmo {
namespace {

/// If more chats than this have changed, the whole list is read at once.
constexpr std::size_t few_chats = 16;

/// The most events handled in one go, so that the window stays responsive however fast they come.
constexpr int most_at_once = 200;

bool comes_before(const ChatEntry& one, const ChatEntry& other) {
    return one.last_ts != other.last_ts ? one.last_ts > other.last_ts : one.id < other.id;
}

/// Joins the emoji and text of a status, leaving out what is missing.
QString status_line(const std::optional<std::string>& emoji, const std::optional<std::string>& text) {
    QStringList parts;
    for (const auto* part : {&emoji, &text}) {
        if (*part && !(*part)->empty())
            parts += QString::fromStdString(**part);
    }
    return parts.join(' ');
}

bool has_run_out(const PeerStatus& status) {
    return status.text_until && *status.text_until <= QDateTime::currentMSecsSinceEpoch();
}

QString name_of(StatusState state) {
    switch (state) {
    case StatusState::Idle:
        return "Idle";
    case StatusState::Dnd:
        return "Do Not Disturb";
    default:
        return "Online";
    }
}

PresenceDot::Presence dot_of(StatusState state) {
    switch (state) {
    case StatusState::Online:
        return PresenceDot::Online;
    case StatusState::Idle:
        return PresenceDot::Idle;
    case StatusState::Dnd:
        return PresenceDot::DoNotDisturb;
    case StatusState::Invisible:
        return PresenceDot::Offline;
    }
    return PresenceDot::None;
}

} // namespace

AppModel::AppModel(OpenedAccount account, std::filesystem::path folder, Close close)
    : m_messenger(std::move(account.messenger)), m_close(std::move(close)),
      m_drafts(std::move(account.drafts)), m_folder(std::move(folder)), m_storage(m_folder) {
    connect(&m_storage, &StorageWatch::changed, this, &AppModel::diskFullChanged);
    watch_downloads();
    follow(this, [this](const events::FileFailed& failure) {
        if (failure.reason == "disk_full")
            m_storage.find_full();
    });
    // Subscribe before reading the lists, so that changes in between are read again.
    m_events = m_messenger->subscribe(
        [this] { QMetaObject::invokeMethod(this, &AppModel::take_events, Qt::QueuedConnection); });
    read_everything();
    connect(&m_minute, &QTimer::timeout, this, [this] {
        Q_EMIT myStatusChanged();
        Q_EMIT minutePassed();
    });
    m_minute.start(std::chrono::minutes(1));
}

AppModel::~AppModel() {
    m_events.reset();
    m_close(std::move(m_messenger), std::move(m_drafts));
}

void AppModel::fix_downloads(const std::filesystem::path& folder) {
    m_downloads_fixed = true;
    operations::use_downloads_folder(*m_messenger, folder);
    watch_downloads();
}

void AppModel::watch_downloads() { m_storage.set_downloads(views::downloads_folder(*m_messenger)); }

QString AppModel::account() const { return QString::fromStdString(m_messenger->account()); }

MyStatus AppModel::my_status() const { return m_my_status.at(QDateTime::currentMSecsSinceEpoch()); }

PresenceDot::Presence AppModel::my_presence() const {
    return m_link == Connected ? my_state() : PresenceDot::Offline;
}

PresenceDot::Presence AppModel::my_state() const { return dot_of(my_status().state); }

QString AppModel::my_status_line() const {
    const MyStatus status = my_status();
    return status_line(status.emoji, status.text);
}

const ChatEntry* AppModel::chat(std::string_view id) const {
    const auto found = std::ranges::find(m_chats, id, &ChatEntry::id);
    return found == m_chats.end() ? nullptr : &*found;
}

bool AppModel::in_call() const { return views::call(*m_messenger).has_value(); }

int AppModel::unread() const {
    int unread = 0;
    for (const ChatEntry& chat : m_chats) {
        if (!chat.muted && chat.kind != ChatKind::Secret)
            unread += unread_in(chat);
    }
    return unread;
}

int AppModel::unread_in(const ChatEntry& chat) const {
    return chat.id == m_followed_chat ? 0 : static_cast<int>(chat.unread);
}

const events::SyncProgressChanged* AppModel::sync_of(const std::string& group) const {
    const auto found = m_syncs.find(group);
    return found == m_syncs.end() ? nullptr : &found->second;
}

QString AppModel::draft(const QString& chat) const {
    const auto found = m_drafts.find(chat.toStdString());
    return found == m_drafts.end() ? QString() : QString::fromStdString(found->second);
}

void AppModel::set_draft(const QString& chat, const QString& text) {
    const QString kept = text.trimmed().isEmpty() ? QString() : text;
    if (kept == draft(chat))
        return;
    if (kept.isEmpty())
        m_drafts.erase(chat.toStdString());
    else
        m_drafts[chat.toStdString()] = kept.toStdString();
    operations::keep_drafts(*m_messenger, m_drafts);
}

PresenceDot::Presence AppModel::presence_of(const AccountId& account) const {
    if (!views::is_online(*m_messenger, account))
        return PresenceDot::Offline;
    const auto status = views::status_of(*m_messenger, account);
    return status ? dot_of(status->state) : PresenceDot::Online;
}

QString AppModel::emoji_of(const AccountId& account) const {
    const auto status =
        views::is_online(*m_messenger, account) ? views::status_of(*m_messenger, account) : std::nullopt;
    return status && !has_run_out(*status) ? QString::fromStdString(status->emoji.value_or("")) : QString();
}

QString AppModel::presenceLine(const QString& account) const {
    const AccountId id = account.toStdString();
    if (!views::is_online(*m_messenger, id))
        return {};
    const auto status = views::status_of(*m_messenger, id).value_or(PeerStatus());
    if (status.state == StatusState::Invisible)
        return {};
    const QString custom = has_run_out(status) ? QString() : status_line(status.emoji, status.text);
    return custom.isEmpty() ? name_of(status.state) : name_of(status.state) + " · " + custom;
}

void AppModel::setState(int state, int minutes) {
    const auto now = QDateTime::currentMSecsSinceEpoch();
    MyStatus status = m_my_status.at(now);
    status.state = static_cast<StatusState>(state);
    status.state_until.reset();
    if (minutes > 0 && status.state != StatusState::Online)
        status.state_until = now + std::int64_t{minutes} * 60'000;
    operations::set_status(*m_messenger, std::move(status));
}

void AppModel::setMuted(const QString& chat, bool muted) {
    operations::set_muted(*m_messenger, chat.toStdString(), muted);
}

void AppModel::take_events() {
    std::optional<Event> event;
    for (int taken = 0; taken < most_at_once && (event = m_events->next()); ++taken) {
        std::visit([this](const auto& content) { on(content); }, *event);
        Q_EMIT happened(*event);
    }
    read_changes();
    if (event)
        QMetaObject::invokeMethod(this, &AppModel::take_events, Qt::QueuedConnection);
}

void AppModel::on(const events::LinkState& event) {
    m_link = static_cast<Link>(event.state);
    Q_EMIT linkChanged();
    Q_EMIT myStatusChanged();
}

void AppModel::on(const events::Presence& event) {
    for (ChatEntry& chat : m_chats) {
        if (chat.peer == event.account)
            chat.online = event.online;
    }
    Q_EMIT presenceChanged(QString::fromStdString(event.account));
}

void AppModel::on(const events::ContactStatus& event) {
    Q_EMIT presenceChanged(QString::fromStdString(event.account));
}

void AppModel::on(const events::MyStatusChanged& event) {
    m_my_status = event.status;
    Q_EMIT myStatusChanged();
}

void AppModel::on(const events::ConversationChanged& event) { m_changed_chats.insert(event.conversation); }

void AppModel::on(const events::ConversationRemoved& event) {
    m_changed_chats.erase(event.conversation);
    m_chats_changed |= std::erase_if(m_chats, [&](auto& chat) { return chat.id == event.conversation; }) > 0;
    m_invites_changed |= is_invitation(event.conversation);
    m_syncs.erase(event.conversation);
    Q_EMIT chatRemoved(QString::fromStdString(event.conversation));
    // After the view that had the chat open has put its draft back.
    set_draft(QString::fromStdString(event.conversation), {});
}

void AppModel::on(const events::MessagesChanged& event) {
    Q_EMIT messagesChanged(QString::fromStdString(event.conversation));
}

void AppModel::on(const events::ContactsChanged& event) {
    m_changed_people.insert(event.account);
    for (const ChatEntry& chat : m_chats) {
        if (chat.peer == event.account)
            m_changed_chats.insert(chat.id);
    }
}

void AppModel::on(const events::MyNameChanged&) {
    m_my_name = QString::fromStdString(views::my_name(*m_messenger));
    Q_EMIT myNameChanged();
}

void AppModel::on(const events::Typing& event) {
    Q_EMIT typingChanged(QString::fromStdString(event.conversation));
}

void AppModel::on(const events::TypingStopped& event) {
    Q_EMIT typingChanged(QString::fromStdString(event.conversation));
}

void AppModel::on(const events::MessageArrived& event) { m_arrived.push_back(event); }

void AppModel::on(const events::PassRedeemed& event) {
    Q_EMIT passRedeemed(QString::fromStdString(event.account));
}

void AppModel::on(const events::SyncProgressChanged& event) {
    m_syncs.insert_or_assign(event.conversation, event);
    Q_EMIT syncChanged(QString::fromStdString(event.conversation));
}

void AppModel::on(const events::Refresh&) {
    read_everything();
    Q_EMIT myNameChanged();
    Q_EMIT linkChanged();
    Q_EMIT myStatusChanged();
    Q_EMIT chatsChanged();
    Q_EMIT refreshed();
}

void AppModel::read_everything() {
    m_changed_chats.clear();
    m_changed_people.clear();
    m_my_name = QString::fromStdString(views::my_name(*m_messenger));
    m_my_status = views::my_status(*m_messenger);
    m_link = static_cast<Link>(m_messenger->link_state());
    read_chats();
    read_people();
    read_invites();
}

/// If the list can't be read, the one on screen stays.
void AppModel::read_chats() {
    if (auto chats = views::chat_list(*m_messenger))
        m_chats = std::move(*chats);
}

void AppModel::read_people() {
    if (auto requests = views::contacts_in_state(*m_messenger, ContactState::Request))
        m_requests = std::move(*requests);
    if (auto pending = views::contacts_in_state(*m_messenger, ContactState::Pending))
        m_pending = std::move(*pending);
}

void AppModel::read_invites() {
    m_invites_changed = false;
    if (auto invites = views::group_invites(*m_messenger))
        m_invites = std::move(*invites);
}

bool AppModel::is_invitation(std::string_view chat) const {
    return std::ranges::find(m_invites, chat, &GroupSummary::id) != m_invites.end();
}

void AppModel::read_chat(const std::string& id) {
    auto entry = views::chat_entry(*m_messenger, id);
    if (!entry)
        return;
    std::erase_if(m_chats, [&](const ChatEntry& chat) { return chat.id == id; });
    m_invites_changed |= entry->invite || is_invitation(id);
    if (entry->invite)
        return;
    m_chats.insert(std::ranges::upper_bound(m_chats, *entry, comes_before), std::move(*entry));
}

void AppModel::read_changes() {
    const auto people = std::exchange(m_changed_people, {});
    const auto chats = std::exchange(m_changed_chats, {});
    if (!people.empty())
        read_people();
    if (chats.size() > few_chats)
        read_chats();
    else
        std::ranges::for_each(chats, [this](const auto& id) { read_chat(id); });
    if (m_invites_changed || chats.size() > few_chats) {
        read_invites();
        m_chats_changed = true;
    }
    if (std::exchange(m_chats_changed, false) || !chats.empty())
        Q_EMIT chatsChanged();
    for (const AccountId& account : people)
        Q_EMIT contactsChanged(QString::fromStdString(account));
    for (const auto& message : std::exchange(m_arrived, {}))
        Q_EMIT messageArrived(message);
}

} // namespace velmo
