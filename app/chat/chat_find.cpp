/*
 * Keeps the matches for the text in the find bar and the user's place among them. A new text is
 * looked up in the loaded messages at once, then a search of the whole chat runs, and its answer
 * is merged in later. Both results go through set_hits(), which sorts them, picks the current
 * match and decides whether to scroll to it.
 */
#include "app/chat/chat_find.h"

#include "app/chat/chat_history.h"
#include "app/chat/chat_view.h"
#include "app/model/window_thread.h"
#include "app/search/matching.h"
#include "core/fold.h"
#include "messenger/search.h"

#include <QElapsedTimer>

#include <algorithm>
#include <ranges>

namespace velmo {

void ChatFind::set_text(const QString& text) {
    if (text == m_text)
        return;
    m_text = text;
    // With no hits, current() is empty, so set_hits() sees the first match as a new one and
    // scrolls to it, even if the previous text had found the same message.
    m_hits.clear();
    m_stays = false;
    set_hits(loaded_hits());
    search_everything();
}

QString ChatFind::current() const {
    return m_hits.empty() ? QString() : QString::fromStdString(m_hits[m_current].id);
}

QString ChatFind::outcome() const {
    if (query().isEmpty())
        return {};
    return m_hits.empty() ? QStringLiteral("No results")
                          : QStringLiteral("%1 of %2").arg(m_current + 1).arg(m_hits.size());
}

bool ChatFind::finds(const ChatItem& item) const {
    return std::ranges::binary_search(m_hits, item.cursor(), std::ranges::greater());
}

void ChatFind::open() {
    if (m_view->chat().isEmpty())
        return;
    m_active = true;
    Q_EMIT changed();
    Q_EMIT wanted();
}

void ChatFind::step(int older) {
    if (m_hits.empty())
        return;
    // The remainder keeps the sign of its left side: with 5 matches, a step of -1 from place 0
    // gives -1, which becomes 4, the oldest match. A step of 1 from there leads back to 0.
    const int place = (static_cast<int>(m_current) + older) % count();
    m_current = place < 0 ? place + count() : place;
    m_stays = true;
    Q_EMIT changed();
    go_to_current();
}

void ChatFind::refresh() {
    if (!m_active)
        return;
    m_stays = true;
    search_everything();
}

bool ChatFind::close() {
    if (!m_active)
        return false;
    m_active = false;
    ++m_search;
    m_text.clear();
    m_hits.clear();
    m_current = 0;
    m_folded.clear();
    Q_EMIT changed();
    Q_EMIT m_view->composerWanted();
    return true;
}

/// Loaded messages are also found by any part of a word, the others only by the beginnings of words.
void ChatFind::search_everything() {
    // Counted even for an empty query, so that clearing the text also drops the answer to the
    // previous one.
    const int search = ++m_search;
    if (query().isEmpty())
        return;
    QElapsedTimer time;
    time.start();
    when_done(views::find_in_chat(m_view->messenger(), query().toStdString(), m_view->chat().toStdString()),
              this, [this, search, time](Result<std::vector<MessageCursor>> found) {
                  if (search != m_search)
                      return;
                  Q_EMIT searched(static_cast<double>(time.nsecsElapsed()) / 1e6,
                                  found ? static_cast<int>(found->size()) : 0);
                  // The loaded messages may have changed while the search ran, so they are scanned
                  // again. If the search failed, these are the only matches.
                  auto hits = loaded_hits();
                  if (found)
                      hits.insert(hits.end(), found->begin(), found->end());
                  set_hits(std::move(hits));
              });
}

std::vector<MessageCursor> ChatFind::loaded_hits() {
    const std::string wanted = text::fold(query().toStdString());
    std::vector<MessageCursor> hits;
    if (wanted.empty())
        return hits;
    for (const ChatItem& item : m_view->messages()->items())
        if (!item.is_event() && folded(*item.message).contains(wanted))
            hits.push_back(item.cursor());
    return hits;
}

/// Returns the searchable text of a message. A separator keeps queries from matching across its text and the
/// name of its file.
const std::string& ChatFind::folded(const MessageEntry& message) {
    std::string text = message.text.value_or("");
    if (message.file)
        text += '\1' + message.file->name;
    // Folds again only if the text or file name has changed. Later insertions don't invalidate the
    // returned reference, as an unordered_map doesn't move its elements.
    Folded& known = m_folded[message.id];
    if (known.text != text)
        known = {.text = text, .folded = text::fold(text)};
    return known.folded;
}

void ChatFind::set_hits(std::vector<MessageCursor> hits) {
    std::ranges::sort(hits, std::ranges::greater());
    const auto repeated = std::ranges::unique(hits);
    hits.erase(repeated.begin(), repeated.end());

    // Must be read before the swap, since m_current belongs to the old list. If the user stays but
    // their match is gone, the place is kept or cut to the end: place 4 with 3 matches left
    // becomes 2.
    const QString before = current();
    std::swap(m_hits, hits);
    if (!m_stays)
        m_current = 0;
    else if (const auto same = std::ranges::find(m_hits, before.toStdString(), &MessageCursor::id);
             same != m_hits.end())
        m_current = same - m_hits.begin();
    else
        m_current = std::min(m_current, m_hits.empty() ? 0 : m_hits.size() - 1);
    Q_EMIT changed();
    if (!m_stays && current() != before)
        go_to_current();
}

void ChatFind::go_to_current() {
    if (!m_hits.empty())
        m_view->scroll_to(current());
}

} // namespace velmo
