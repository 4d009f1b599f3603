#include "app/chat/chat_heading.h"

#include "app/chat/chat_view.h"
#include "messenger/chats.h"

namespace velmo {

QString ChatHeading::title() const {
    const ChatEntry* chat = m_view->entry();
    return chat ? QString::fromStdString(chat->title) : QString();
}

QString ChatHeading::status() const {
    const ChatEntry* chat = m_view->entry();
    if (!chat)
        return {};
    if (!views::typing_in(m_view->messenger(), chat->id).empty())
        return "typing…";
    return chat->peer ? m_view->app().presenceLine(QString::fromStdString(*chat->peer)) : QString();
}

void ChatHeading::follow() {
    connect(m_view, &ChatView::chatChanged, this, &ChatHeading::changed);
    for (const auto signal : {&AppModel::chatsChanged, &AppModel::refreshed, &AppModel::minutePassed})
        connect(&m_view->app(), signal, this, &ChatHeading::changed);
    for (const auto signal : {&AppModel::typingChanged, &AppModel::presenceChanged})
        connect(&m_view->app(), signal, this, &ChatHeading::changed);
}

} // namespace velmo
