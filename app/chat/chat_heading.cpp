/*
 * Builds the title and the status line of the open chat from the view's state at each read, and
 * stores neither. The status goes by priority: somebody typing comes first, then the size of a
 * group or the presence of the peer. follow() ties the changed signal to the sources of those
 * lines, so that they are read again.
 */
#include "app/chat/chat_heading.h"

#include "app/chat/chat_view.h"
#include "app/locale/texts.h"
#include "messenger/chats.h"

#include <algorithm>

namespace velmo {
namespace {

/// Says who is typing, by first names where those are unambiguous.
QString typing_line(const Group& group, const std::vector<AccountId>& accounts) {
    QStringList names;
    QStringList first_names;
    for (const AccountId& account : accounts) {
        const GroupMember* member = group.member(account);
        names += member ? one_line(member->name) : QString();
        first_names += names.back().section(' ', 0, 0);
    }
    // Gives the first name if nobody else on the list shares it: "Mia A" and "Tom B" become "Mia"
    // and "Tom", but "Mia A" and "Mia B" stay whole. Accounts that aren't members have an empty
    // name here and become "Someone". The list must not be empty, which status() checks.
    const auto name = [&](qsizetype place) {
        const QString& first = first_names[place];
        const bool is_unique = first_names.count(first) == 1;
        return first.isEmpty() ? "Someone" : in_its_own_direction(is_unique ? first : names[place]);
    };
    if (names.size() == 1)
        return name(0) + " is typing…";
    if (names.size() == 2)
        return QString("%1 and %2 are typing…").arg(name(0), name(1));
    return QString("%1 and %2 others are typing…").arg(name(0)).arg(names.size() - 1);
}

QString size_line(const Group& group) {
    const QString members = QString("%1 member%2").arg(group.count()).arg(group.count() == 1 ? "" : "s");
    return group.online_count() == 0 ? members : members + QString(" · %1 online").arg(group.online_count());
}

} // namespace

QString ChatHeading::title() const {
    const ChatEntry* chat = m_view->entry();
    return chat ? QString::fromStdString(chat->title) : QString();
}

QString ChatHeading::status() const {
    const ChatEntry* chat = m_view->entry();
    if (!chat)
        return {};
    const auto typing = views::typing_in(m_view->messenger(), chat->id);
    if (const Group& group = *m_view->group(); group.exists()) {
        if (!typing.empty())
            return typing_line(group, typing);
        return group.left() ? "You're not in it any more" : size_line(group);
    }
    if (!typing.empty())
        return "typing…";
    return chat->peer ? m_view->app().presenceLine(QString::fromStdString(*chat->peer)) : QString();
}

// Call this once: a second call would connect everything again and double each signal. Signals can
// share a braced list only if they have the same signature, since the list has a single element
// type.
void ChatHeading::follow() {
    connect(m_view, &ChatView::chatChanged, this, &ChatHeading::changed);
    connect(m_view->group(), &Group::changed, this, &ChatHeading::changed);
    for (const auto signal : {&AppModel::chatsChanged, &AppModel::refreshed, &AppModel::minutePassed})
        connect(&m_view->app(), signal, this, &ChatHeading::changed);
    for (const auto signal : {&AppModel::typingChanged, &AppModel::presenceChanged})
        connect(&m_view->app(), signal, this, &ChatHeading::changed);
}

} // namespace velmo
