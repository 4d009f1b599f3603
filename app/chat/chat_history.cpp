/*
 * Keeps a window of the chat's messages as rows and moves it by pages. open() resets the model,
 * while reload() and the other loads go through replace(), which compares old and new rows and
 * reports just the differences. A read that returns as many messages as requested is taken to mean
 * that there are more in that direction. If a later read fails, rows and flags are left alone, so
 * the next call can try again; open() instead starts empty and unreadable.
 */
#include "app/chat/chat_history.h"

#include "app/chat/chat_view.h"
#include "messenger/messages.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

// A chat of exactly 80 messages also seems to have older ones; load_older() then gets an empty
// page and clears the flag.
constexpr std::size_t first_page = 80;
constexpr std::size_t next_page = 100;
/// A reload reads this many messages, so no more than that stay loaded.
constexpr std::size_t most = 300;

} // namespace

std::optional<int> ChatHistory::row_of(std::string_view message) const {
    const auto found = std::ranges::find_if(
        m_items, [message](const ChatItem& item) { return item.message->id == message; });
    if (found == m_items.end())
        return {};
    return static_cast<int>(found - m_items.begin());
}

bool ChatHistory::has(const QString& message) const {
    const std::string id = message.toStdString();
    return row_of(id) || views::message(m_view->messenger(), id);
}

std::shared_ptr<const MessageEntry> ChatHistory::newest() const {
    if (!m_has_newer)
        return m_items.empty() ? nullptr : m_items.back().message;
    auto page = this->page(1);
    return page && !page->empty() ? std::make_shared<const MessageEntry>(std::move(page->back())) : nullptr;
}

void ChatHistory::open() {
    // No open chat counts as an empty one that was read, so it stays readable. After a failed
    // read, the list is empty and m_has_older is false, as 0 isn't the size of a full page.
    const auto newest = m_view->chat().isEmpty() ? Messages() : page(first_page);
    set_readable(newest.has_value());
    auto messages = newest.value_or(Messages());
    m_has_older = messages.size() == first_page;
    set_has_newer(false);
    beginResetModel();
    m_items = items_below(nullptr, std::move(messages));
    endResetModel();
    find_latest_failure();
}

void ChatHistory::load_older() {
    if (!m_has_older || m_items.empty())
        return;
    if (auto messages = page(next_page, m_items.front().cursor())) {
        m_has_older = messages->size() == next_page;
        // The empty range at the top inserts the page there. replace() also updates the row that
        // was first, which loses its day label if the message now above it is of the same day.
        replace(0, 0, std::move(*messages));
    }
}

void ChatHistory::load_newer() {
    if (!m_has_newer || m_items.empty())
        return;
    if (auto messages = following(m_items.back().cursor(), next_page)) {
        set_has_newer(messages->size() == next_page);
        replace(m_items.size(), m_items.size(), std::move(*messages));
    }
}

void ChatHistory::reload(std::optional<int> reader) {
    if (!reader || m_items.empty()) {
        // The reader is at the end or nothing is loaded, so the newest messages are read, as many
        // as there are rows, within limits: 20 rows lead to 80 messages, and 500 to 300, which
        // drops the oldest.
        const std::size_t count = std::clamp(m_items.size(), first_page, most);
        if (auto messages = page(count)) {
            set_readable(true);
            m_has_older = messages->size() == count;
            set_has_newer(false);
            replace(0, m_items.size(), std::move(*messages));
        }
        return;
    }
    // Right after a jump, the window may still name a row of the messages that were loaded before it.
    const auto row =
        static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(*reader, 0, std::ssize(m_items) - 1));
    // Puts the reader in the middle of the window. The maximum keeps the unsigned subtraction from
    // wrapping: row 400 gives 250, and row 40 gives 0. For row 400, reading starts after the
    // cursor of row 249, so up to 300 messages from row 250 on are read again.
    const std::size_t begin = std::max(row, most / 2) - most / 2;
    // The empty id comes before every message of that millisecond.
    const MessageCursor start =
        begin == 0 ? MessageCursor{.ts = m_items.front().message->ts, .id = {}} : m_items[begin - 1].cursor();
    if (auto messages = following(start, most)) {
        // All loaded messages have disappeared, but there may be older ones.
        if (messages->empty())
            return reload({});
        // Rows above begin are dropped, so there are now older messages to load, whatever the flag
        // said before.
        m_has_older = m_has_older || begin > 0;
        set_has_newer(messages->size() == most);
        replace(0, m_items.size(), std::move(*messages));
    }
}

std::optional<std::size_t> ChatHistory::row_of_file(std::string_view file) const {
    const auto found = std::ranges::find_if(m_items, [file](const ChatItem& item) {
        return item.message->file && item.message->file->id == file;
    });
    return found == m_items.end() ? std::nullopt : std::optional<std::size_t>(found - m_items.begin());
}

void ChatHistory::refresh_file(std::string_view file) {
    const auto row = row_of_file(file);
    auto message = row ? views::message(m_view->messenger(), m_items[*row].message->id) : std::nullopt;
    if (!message)
        return;
    // The copy keeps the day and the header, which depend on the row above and not on the file.
    ChatItem item = m_items[*row];
    item.message = std::make_shared<const MessageEntry>(std::move(*message));
    set(*row, item);
}

bool ChatHistory::is_underway(std::string_view file) const {
    const auto row = row_of_file(file);
    return row && ChatFile{m_items[*row].message}.is_underway();
}

bool ChatHistory::load_around(std::string_view id) {
    const auto message = views::message(m_view->messenger(), id);
    if (!message || message->conversation != m_view->chat().toStdString())
        return false;
    // The reads cover what comes before and after this place, so the message itself is put between
    // them, for up to 100 + 1 + 100 rows. Nothing is changed until both have succeeded.
    const MessageCursor place{.ts = message->ts, .id = message->id};
    auto before = page(next_page, place);
    auto after = following(place, next_page);
    if (!before || !after)
        return false;
    m_has_older = before->size() == next_page;
    set_has_newer(after->size() == next_page);
    before->push_back(*message);
    std::ranges::move(*after, std::back_inserter(*before));
    replace(0, m_items.size(), std::move(*before));
    return true;
}

int ChatHistory::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : static_cast<int>(m_items.size());
}

QVariant ChatHistory::data(const QModelIndex& index, int role) const {
    if (role != Qt::UserRole || !checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    return QVariant::fromValue(m_items[index.row()]);
}

Result<ChatHistory::Messages> ChatHistory::page(std::size_t count,
                                                const std::optional<MessageCursor>& before) const {
    return views::message_page(m_view->messenger(), m_view->chat().toStdString(), count, before);
}

Result<ChatHistory::Messages> ChatHistory::following(const MessageCursor& after, std::size_t count) const {
    return views::messages_after(m_view->messenger(), m_view->chat().toStdString(), after, count);
}

/// Both lists are sorted, so a single pass finds the messages that were removed, added or kept.
void ChatHistory::replace(std::size_t begin, std::size_t end, Messages messages) {
    const auto items = items_below(begin > 0 ? &m_items[begin - 1] : nullptr, std::move(messages));
    std::size_t row = begin;
    for (auto next = items.begin(); row < end || next != items.end();) {
        // With rows A, C, D and new messages B, C, D, E: A comes before B, so it is removed; B
        // comes before C, so it is inserted; C and D match and are updated in place. The next
        // round inserts E. Once the new messages run out, the rows left in the range are removed.
        const auto missing = std::find_if(m_items.begin() + row, m_items.begin() + end, [&](auto& item) {
            return next != items.end() && item.place() >= next->place();
        });
        end -= remove(row, missing - m_items.begin());
        const auto known = std::find_if(
            next, items.end(), [&](auto& item) { return row < end && item.place() >= m_items[row].place(); });
        insert(row, {next, known});
        row += known - next;
        end += known - next;
        for (next = known; row < end && next != items.end() && next->place() == m_items[row].place(); ++next)
            set(row++, *next);
    }
    // The row below now follows a different message.
    if (row < m_items.size())
        set(row, item_below(row > 0 ? &m_items[row - 1] : nullptr, m_items[row].message));
    find_latest_failure();
}

std::size_t ChatHistory::remove(std::size_t begin, std::size_t end) {
    if (begin == end)
        return 0;
    // Qt expects the last row to be included, hence the -1, and an empty range can't be given that
    // way. The rows must change between the begin and end calls.
    beginRemoveRows({}, static_cast<int>(begin), static_cast<int>(end) - 1);
    m_items.erase(m_items.begin() + begin, m_items.begin() + end);
    endRemoveRows();
    return end - begin;
}

void ChatHistory::insert(std::size_t row, std::span<const ChatItem> items) {
    if (items.empty())
        return;
    beginInsertRows({}, static_cast<int>(row), static_cast<int>(row + items.size()) - 1);
    m_items.insert(m_items.begin() + row, items.begin(), items.end());
    endInsertRows();
}

void ChatHistory::set(std::size_t row, const ChatItem& item) {
    if (m_items[row] == item)
        return;
    m_items[row] = item;
    const auto changed = index(static_cast<int>(row));
    Q_EMIT dataChanged(changed, changed);
}

void ChatHistory::set_has_newer(bool has_newer) {
    if (std::exchange(m_has_newer, has_newer) != has_newer)
        Q_EMIT completeChanged();
}

void ChatHistory::set_readable(bool readable) {
    if (std::exchange(m_readable, readable) != readable)
        Q_EMIT readableChanged();
}

void ChatHistory::find_latest_failure() {
    // Searches from the bottom, so with failures in rows 3 and 7 it takes row 7. Only loaded
    // messages are looked at.
    const auto found = std::ranges::find(m_items | std::views::reverse, MessageStatus::Failed,
                                         [](const ChatItem& item) { return item.message->status; });
    const QString latest = found == m_items.rend() ? QString() : found->id();
    if (std::exchange(m_latest_failure, latest) != latest)
        Q_EMIT latestFailureChanged();
}

} // namespace velmo
