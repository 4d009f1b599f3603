#include "app/chat/selection.h"

#include "app/chat/chat_history.h"
#include "app/chat/chat_view.h"
#include "app/model/window_thread.h"
#include "messenger/messages.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

auto has_id(const std::string& id) {
    return [&id](const ChatItem& item) { return item.message->id == id; };
}

} // namespace

Selection::Selection(ChatView& view) : m_view(&view) {
    const ChatHistory* messages = view.messages();
    connect(messages, &ChatHistory::dataChanged, this,
            [this, messages](const QModelIndex& changed) { take_news(messages->items()[changed.row()]); });
}

/// Updates a selected message, because its file may have arrived and can be forwarded now.
void Selection::take_news(const ChatItem& item) {
    const auto picked = std::ranges::find_if(m_items, has_id(item.message->id));
    if (picked == m_items.end())
        return;
    *picked = item;
    Q_EMIT changed();
}

QStringList Selection::messages() const {
    QStringList ids;
    for (const ChatItem& item : m_items)
        ids += item.id();
    return ids;
}

bool Selection::can_delete_for_everyone() const {
    return !m_items.empty() && !m_view->group()->left() &&
           std::ranges::all_of(m_items, [](const ChatItem& item) { return item.mine() && !item.is_event(); });
}

QStringList Selection::forwardable() const {
    std::vector<ChatItem> items;
    if (!m_view->is_secret())
        std::ranges::copy_if(m_items, std::back_inserter(items), &ChatItem::can_forward);
    std::ranges::sort(items, {}, &ChatItem::place);
    QStringList ids;
    for (const ChatItem& item : items)
        ids += item.id();
    return ids;
}

void Selection::forward() {
    if (can_forward())
        m_view->home().openPage(Home::Forward, forwardable().join(' '));
}

void Selection::start(const ChatItem& item) {
    m_active = true;
    m_items = {item};
    Q_EMIT changed();
}

void Selection::toggle(const ChatItem& item) {
    if (!m_active)
        return;
    if (std::erase_if(m_items, has_id(item.message->id)) == 0)
        m_items.push_back(item);
    Q_EMIT changed();
}

bool Selection::stop() {
    if (!m_active)
        return false;
    m_active = false;
    m_items.clear();
    Q_EMIT changed();
    return true;
}

void Selection::remove() {
    for (const std::string& message : take_all())
        operations::delete_message(m_view->messenger(), message);
}

void Selection::removeForEveryone() {
    when_done(operations::delete_for_everyone(m_view->messenger(), take_all()), m_view,
              [view = m_view](const Result<>& done) {
                  if (!done)
                      view->show_error("Couldn't delete them.");
              });
}

std::vector<std::string> Selection::take_all() {
    std::vector<std::string> messages;
    messages.reserve(m_items.size());
    for (const ChatItem& item : m_items)
        messages.push_back(item.message->id);
    stop();
    return messages;
}

void Selection::refresh() {
    const auto is_gone = [this](const ChatItem& item) { return !m_view->messages()->has(item.id()); };
    if (std::erase_if(m_items, is_gone) > 0)
        Q_EMIT changed();
}

} // namespace velmo
