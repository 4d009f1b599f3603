#include "app/groups/group.h"

#include "app/locale/texts.h"
#include "messenger/limits.h"

#include <algorithm>

namespace velmo {

void Group::set_app(AppModel* app) {
    m_app = app;
    const auto read_if_member = [this](const AccountId& account) {
        if (member(account))
            read_soon();
    };
    app->follow(this, [this](const events::ConversationChanged& change) {
        if (change.conversation == m_chat.toStdString())
            read_soon();
    });
    app->follow(this, [=](const events::Presence& change) { read_if_member(change.account); });
    app->follow(this, [=](const events::ContactsChanged& change) { read_if_member(change.account); });
    for (const auto signal : {&AppModel::refreshed, &AppModel::myNameChanged})
        connect(app, signal, this, &Group::read_soon);
    Q_EMIT appChanged();
    read();
}

void Group::set_chat(const QString& chat) {
    if (std::exchange(m_chat, chat) == chat)
        return;
    read();
    Q_EMIT chatChanged();
}

/// Combines several changes into one read: after connecting to the server, the members come online one by
/// one.
void Group::read_soon() {
    if (!m_summary && !m_chat.startsWith("g:"))
        return;
    if (!std::exchange(m_reading, true))
        QMetaObject::invokeMethod(this, &Group::read, Qt::QueuedConnection);
}

void Group::read() {
    m_reading = false;
    if (!m_app)
        return;
    const std::string chat = m_chat.toStdString();
    auto summary = chat.empty() ? std::nullopt : views::group_summary(m_app->messenger(), chat);
    auto members = summary ? views::group_members(m_app->messenger(), chat) : std::vector<GroupMember>();
    if (!members || (summary == m_summary && *members == m_members))
        return;
    m_summary = std::move(summary);
    m_members = std::move(*members);
    Q_EMIT changed();
}

const GroupMember* Group::member(std::string_view account) const {
    const auto found = std::ranges::find(m_members, account, &GroupMember::account);
    return found == m_members.end() ? nullptr : &*found;
}

QString Group::title() const { return m_summary ? one_line(m_summary->title) : QString(); }

QString Group::my_role() const {
    if (!m_summary || m_summary->left)
        return {};
    switch (m_summary->my_role) {
    case GroupRole::Owner:
        return "You're the owner";
    case GroupRole::Admin:
        return "You're an admin";
    case GroupRole::Member:
        break;
    }
    return {};
}

QStringList Group::accounts() const {
    QStringList accounts;
    for (const GroupMember& member : m_members)
        accounts += QString::fromStdString(member.account);
    return accounts;
}

int Group::room() const { return std::max(static_cast<int>(largest_group) - count(), 0); }

int Group::online_count() const {
    return static_cast<int>(
        std::ranges::count_if(m_members, [](const auto& member) { return member.is_me || member.online; }));
}

} // namespace velmo
