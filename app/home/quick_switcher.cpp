/*
 * Collects chats and contacts once, when the switcher is made, and then answers each query from
 * that list. Names are matched immediately, while messages are searched in the background and
 * their rows join below the names when the results arrive. Both paths end in read_rows, which
 * rebuilds the list and keeps the selection inside it. Results are kept together with the query
 * they belong to, so they never appear under a different one.
 */
#include "app/home/quick_switcher.h"

#include "app/locale/dates.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "app/search/matching.h"
#include "messenger/contacts.h"
#include "messenger/search.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace velmo {
namespace {

constexpr std::size_t most_recent = 8;
constexpr std::size_t most_names = 40;
constexpr std::size_t most_messages = 20;

/// The person's own name, if the chat or contact is shown under a different one.
std::string other_name_of(const Person& person, std::string_view title) {
    return person.name == title ? std::string() : person.name;
}

// Empty parts are removed before joining, so that no separator is left over: without another name,
// a group's detail is just "Group".
QString detail_of(const std::string& other_name, const char* kind) {
    QStringList parts{one_line(other_name), kind};
    parts.removeAll({});
    return parts.join(" · ");
}

QString snippet_of(const MessageEntry& message, bool in_group) {
    QString text = one_line(message.text.value_or(""));
    // A file sent without text is represented by its name.
    if (text.isEmpty() && message.file)
        text = one_line(message.file->name);
    const QString author = message.mine ? "You" : one_line(message.author_name);
    return in_group && !author.isEmpty() ? in_its_own_direction(author) + ": " + text : text;
}

} // namespace

QuickSwitcher::QuickSwitcher(AppModel& app, QObject* parent) : QObject(parent), m_app(&app) {
    // If the contacts can't be read, the chats are still listed, only without the people's own
    // names.
    const auto contacts =
        views::contacts_in_state(app.messenger(), ContactState::Active).value_or(std::vector<Person>());
    // Chats must be added before contacts: recent_chats takes its rows from the front, and names
    // of equal rank are shown in this order.
    add_chats(contacts);
    add_contacts(contacts);
    read_rows();
}

void QuickSwitcher::add_chats(const std::vector<Person>& contacts) {
    for (const ChatEntry& chat : m_app->chats()) {
        const bool is_group = chat.kind == ChatKind::Group;
        Candidate candidate{.title = chat.title};
        // The account is wrapped in an optional to be comparable with the chat's peer. A chat
        // without a peer matches nobody.
        const auto person = std::ranges::find(
            contacts, chat.peer, [](const Person& known) { return std::optional(known.account); });
        if (person != contacts.end())
            candidate.other_name = other_name_of(*person, chat.title);
        candidate.row.title = one_line(chat.title);
        candidate.row.detail = detail_of(candidate.other_name, is_group ? "Group" : "");
        // A person has the same identity as a chat and as a contact; a chat without a peer uses
        // its own id.
        candidate.row.identity = QString::fromStdString(chat.peer.value_or(chat.id));
        candidate.row.chat = QString::fromStdString(chat.id);
        candidate.row.account = QString::fromStdString(chat.peer.value_or(""));
        candidate.row.presence = chat.peer ? m_app->presence_of(*chat.peer) : PresenceDot::None;
        candidate.row.unread = m_app->unread_in(chat);
        candidate.row.secret = chat.kind == ChatKind::Secret;
        m_candidates.push_back(std::move(candidate));
    }
}

/// Adds the contacts with whom the user has no direct chat yet.
void QuickSwitcher::add_contacts(const std::vector<Person>& contacts) {
    std::set<AccountId> known;
    for (const ChatEntry& chat : m_app->chats()) {
        // Secret chats don't count here, so a person with only a secret chat is also listed as a
        // contact.
        if (chat.kind == ChatKind::Direct && chat.peer)
            known.insert(*chat.peer);
    }
    for (const Person& person : contacts) {
        if (known.contains(person.account))
            continue;
        Candidate candidate{.title = person.display_name.empty() ? "Unknown" : person.display_name};
        candidate.other_name = other_name_of(person, candidate.title);
        candidate.row.title = one_line(candidate.title);
        candidate.row.detail = detail_of(candidate.other_name, "Contact, no chat yet");
        candidate.row.account = candidate.row.identity = QString::fromStdString(person.account);
        candidate.row.presence = m_app->presence_of(person.account);
        m_candidates.push_back(std::move(candidate));
    }
}

void QuickSwitcher::set_query(const QString& typed) {
    const QString query = typed.trimmed();
    // The trimmed texts are compared, so typing a space at the end neither resets the selection
    // nor starts a search.
    if (query == m_query)
        return;
    m_query = query;
    select(0);
    // This comes before read_rows, because rowsChanged makes views read the empty text again, and
    // that must already know whether a search is running.
    search_messages();
    read_rows();
    Q_EMIT queryChanged();
}

QString QuickSwitcher::empty_text() const {
    if (m_query.isEmpty())
        return "No chats yet";
    return m_searching ? QString() : QString("No chat or contact called “%1”").arg(m_query);
}

void QuickSwitcher::move(int step) {
    const int count = m_rows.rowCount();
    // The remainder of a negative number is negative in C++, hence the second addition. With five
    // rows, one step up from row 0 gives -1, then 4.
    if (count > 0)
        select(((m_selected + step) % count + count) % count);
}

void QuickSwitcher::choose(int row) {
    // With no rows the selection is 0, so Enter does nothing. The signal carries a copy, which
    // remains valid if its handler changes the rows.
    if (row < m_rows.rowCount())
        Q_EMIT chosen(SwitcherRow(m_rows.rows()[row]));
}

void QuickSwitcher::select(int row) {
    m_selected = row;
    Q_EMIT selectedChanged();
}

void QuickSwitcher::read_rows() {
    auto rows = m_query.isEmpty() ? recent_chats() : matching_names();
    if (!m_query.isEmpty() && m_searched == m_query)
        std::ranges::move(message_rows(), std::back_inserter(rows));
    m_rows.show(std::move(rows));
    // Results that arrive late leave the selection where it was if that row still exists. The
    // inner max keeps the upper limit from being -1 for an empty list.
    select(std::clamp(m_selected, 0, std::max(0, m_rows.rowCount() - 1)));
    Q_EMIT rowsChanged();
}

std::vector<SwitcherRow> QuickSwitcher::recent_chats() const {
    std::vector<SwitcherRow> rows;
    // Contacts without a chat follow the chats, so they are dropped here only when there are fewer
    // than eight chats. With three chats, three rows remain.
    for (const Candidate& candidate : m_candidates | std::views::take(most_recent)) {
        if (!candidate.row.chat.isEmpty())
            rows.push_back(candidate.row);
    }
    if (!rows.empty())
        rows.front().heading = "Recent";
    return rows;
}

std::vector<SwitcherRow> QuickSwitcher::matching_names() const {
    const search::Query query(m_query.toStdString());
    std::vector<std::pair<int, std::size_t>> found; // equal ranks keep their order
    for (std::size_t place = 0; place < m_candidates.size(); ++place) {
        if (const auto rank = query.rank(m_candidates[place].title, m_candidates[place].other_name))
            found.emplace_back(*rank, place);
    }
    // Pairs compare by rank first, then by place: (0, 7) comes before (1, 2), which comes before
    // (1, 5). The limit is applied afterwards, so it cuts off the weakest matches.
    std::ranges::sort(found);
    std::vector<SwitcherRow> rows;
    for (const auto& [rank, place] : found | std::views::take(most_names))
        rows.push_back(m_candidates[place].row);
    return rows;
}

std::vector<SwitcherRow> QuickSwitcher::message_rows() const {
    std::vector<SwitcherRow> rows;
    for (const MessageEntry& hit : m_hits) {
        const QString chat = QString::fromStdString(hit.conversation);
        const auto candidate =
            std::ranges::find(m_candidates, chat, [](auto& known) { return known.row.chat; });
        // A hit in a chat that wasn't there when the switcher opened has no candidate to take its
        // title from, and is left out.
        if (candidate == m_candidates.end())
            continue;
        SwitcherRow row = candidate->row;
        // The message id also becomes the row's key, which keeps several hits in one chat apart.
        row.message = QString::fromStdString(hit.id);
        row.detail = snippet_of(hit, row.account.isEmpty());
        row.time = locale::time_label(hit.ts);
        rows.push_back(std::move(row));
    }
    if (!rows.empty())
        rows.front().heading = "Messages";
    return rows;
}

/// Runs one search at a time. If the user types on, the next search starts when this one is done.
void QuickSwitcher::search_messages() {
    // Going back to the query that was searched last reuses its hits.
    if (m_searching || m_query.isEmpty() || m_searched == m_query)
        return;
    m_searching = true;
    auto search = views::search(m_app->messenger(), m_query.toStdString(), std::nullopt, most_messages);
    // The query is captured because the user may have typed on by the time the hits arrive.
    when_done(std::move(search), this, [this, query = m_query](Result<std::vector<MessageEntry>> hits) {
        m_searching = false;
        m_searched = query;
        // A failed search counts as one without hits and isn't repeated for the same query.
        m_hits = std::move(hits).value_or(std::vector<MessageEntry>());
        // Starts a search only if the query has changed meanwhile; otherwise m_searched equals it
        // and the call returns at once.
        search_messages();
        read_rows();
    });
}

} // namespace velmo
