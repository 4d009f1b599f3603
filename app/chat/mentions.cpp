#include "app/chat/mentions.h"

#include "app/locale/texts.h"
#include "core/fold.h"
#include "core/text.h"

#include <algorithm>
#include <tuple>

namespace velmo {
namespace {

const QString everyone = "everyone";

QString lower(const QString& text) { return QString::fromStdString(text::lower(text.toStdString())); }

/// Returns the text after the last "@", if that begins a word and the text may still become a name.
std::optional<QString> query_in(const QString& text) {
    constexpr qsizetype longest = 32;
    const auto at = text.lastIndexOf('@');
    if (at < 0 || (at > 0 && !text[at - 1].isSpace()))
        return {};
    QString query = text.sliced(at + 1);
    if (query.toUcs4().size() > longest || query.contains('\n') || query.count(' ') > 1)
        return {};
    return query;
}

QString fold(const QString& text) { return QString::fromStdString(text::fold(text.toStdString())); }

/// Rates how well a name matches the typed text: 0 is best, and nothing means no match.
std::optional<int> rank_of(const QString& query, const QString& name) {
    const QString folded = fold(name);
    if (folded.startsWith(query))
        return 0;
    const auto words = folded.simplified().split(' ');
    if (std::ranges::any_of(words, [&](const QString& word) { return word.startsWith(query); }))
        return 1;
    return folded.contains(query) ? std::optional(2) : std::nullopt;
}

/// What is inserted for a member: the name that the user has given them, or else their own.
QString written_name(const GroupMember& member) {
    const QString given_name = one_line(member.given_name);
    return given_name.isEmpty() ? one_line(member.name) : given_name;
}

struct Candidate {
    int rank;
    bool is_everyone;
    std::string key; ///< sorts candidates of equal rank
    MentionRow row;
};

std::optional<Candidate> candidate(const GroupMember& member, const QString& query) {
    const QString name = one_line(member.name);
    const QString given_name = one_line(member.given_name);
    const auto rank = rank_of(query, name);
    const auto other_rank = given_name.isEmpty() ? std::nullopt : rank_of(query, given_name);
    if (member.is_me || (name.isEmpty() && given_name.isEmpty()) || (!rank && !other_rank))
        return {};
    return Candidate{.rank = std::min(rank.value_or(3), other_rank.value_or(3)),
                     .is_everyone = false,
                     .key = text::lower(member.name),
                     .row = {.account = QString::fromStdString(member.account),
                             .name = name.isEmpty() ? given_name : name,
                             .given_name = given_name == name ? QString() : given_name,
                             .written = written_name(member)}};
}

} // namespace

Mentions::Mentions(const Group& group) : m_group(&group) {
    connect(&group, &Group::changed, this, &Mentions::find);
}

QVariantList Mentions::suggestions() const {
    QVariantList suggestions;
    for (const MentionRow& row : m_rows)
        suggestions.append(QVariant::fromValue(row));
    return suggestions;
}

void Mentions::open() {
    m_picks.clear();
    m_dismissed.reset();
    m_text.clear();
    find();
}

void Mentions::follow(const QString& text) {
    m_text = text;
    m_current = 0;
    find();
}

/// Whether the text is somebody's whole name and a space. Enter mustn't replace it by a name that continues
/// with the same text.
bool Mentions::is_settled(const QString& typed) const {
    return std::ranges::any_of(m_group->members(), [&typed](const GroupMember& member) {
        return !member.is_me && typed == written_name(member) + ' ';
    });
}

void Mentions::find() {
    constexpr std::size_t most = 6;
    const auto typed = m_group->exists() && !m_group->left() ? query_in(m_text) : std::nullopt;
    std::vector<Candidate> found;
    if (typed && typed != m_dismissed && !is_settled(*typed)) {
        const QString query = fold(*typed);
        for (const GroupMember& member : m_group->members()) {
            if (auto fits = candidate(member, query))
                found.push_back(std::move(*fits));
        }
        if (const auto rank = rank_of(query, everyone))
            found.push_back(
                {.rank = *rank,
                 .is_everyone = true,
                 .key = {},
                 .row = {.account = {}, .name = everyone, .given_name = {}, .written = everyone}});
    }
    std::ranges::sort(found, {}, [](const Candidate& one) {
        return std::tie(one.rank, one.is_everyone, one.key, one.row.account);
    });
    // The entry for everyone is always listed, however many people match.
    const auto all = std::ranges::find_if(found, &Candidate::is_everyone);
    const auto last = found.begin() + static_cast<std::ptrdiff_t>(std::min(found.size(), most)) - 1;
    if (found.size() > most && all != found.end())
        all < last ? std::rotate(all, all + 1, last + 1) : std::rotate(last, all, all + 1);
    found.resize(std::min(found.size(), most));

    std::vector<MentionRow> rows;
    rows.reserve(found.size());
    for (Candidate& one : found)
        rows.push_back(std::move(one.row));
    if (rows.empty() && m_rows.empty())
        return;
    m_rows = std::move(rows);
    m_current = std::clamp(m_current, 0, std::max(static_cast<int>(m_rows.size()) - 1, 0));
    Q_EMIT changed();
}

bool Mentions::step(int down) {
    const int count = static_cast<int>(m_rows.size());
    if (count == 0)
        return false;
    m_current = (m_current + down + count) % count;
    Q_EMIT changed();
    return true;
}

bool Mentions::dismiss() {
    if (m_rows.empty())
        return false;
    m_dismissed = query_in(m_text);
    find();
    return true;
}

std::optional<QString> Mentions::pick(std::optional<int> place) {
    if (m_rows.empty())
        return {};
    const MentionRow row = m_rows.at(place.value_or(m_current));
    if (!row.account.isEmpty())
        m_picks.insert(row.account, row.written);
    return m_text.first(m_text.lastIndexOf('@')) + "@" + row.written + " ";
}

Mentions::Picks Mentions::move_to(Draft& draft) {
    const QString text = lower(QString::fromStdString(draft.text));
    const Picks picks = put_aside();
    for (const auto& [account, name] : picks.asKeyValueRange()) {
        if (text.contains("@" + lower(name)))
            draft.mentions.push_back(account.toStdString());
    }
    draft.everyone = m_group->exists() && text.contains("@" + everyone);
    return picks;
}

void Mentions::restore(const MessageEntry& message) {
    m_picks.clear();
    const QString text = lower(QString::fromStdString(message.text.value_or("")));
    for (const AccountId& account : message.mentions) {
        const GroupMember* member = m_group->member(account);
        if (!member)
            continue;
        const QString given_name = one_line(member->given_name);
        const bool is_given = !given_name.isEmpty() && text.contains("@" + lower(given_name));
        m_picks.insert(QString::fromStdString(account), is_given ? given_name : one_line(member->name));
    }
}

QStringList mentioned_names(const Group& group, const MessageEntry& message) {
    QStringList names;
    for (const AccountId& account : message.mentions) {
        const GroupMember* member = group.member(account);
        if (!member)
            continue;
        for (const std::string& name : {member->given_name, member->name}) {
            const QString whole = one_line(name);
            names += whole;
            names += whole.section(' ', 0, 0);
        }
    }
    if (message.everyone)
        names += everyone;
    names.removeAll(QString());
    names.removeDuplicates();
    return names;
}

} // namespace velmo
