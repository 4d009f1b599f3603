#include "messenger/views/message_entries.h"

#include "core/ids.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/state.h"
#include "messenger/polls/views.h"
#include "messenger/records/id_list.h"
#include "messenger/records/message_rows.h"
#include "messenger/records/names.h"
#include "messenger/transfers/file_views.h"
#include "messenger/views/message_receipts.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <set>

namespace velmo {
namespace {

template <class Value> using ById = std::map<std::string, Value, std::less<>>;

/// What a reply shows of the original message.
struct Quoted {
    std::string answer;
    std::string id;
    std::string author; ///< empty: the user
    Word<MessageKind> type;
    std::optional<std::string> text;

    /// Another message may have the same id as the one that is meant: that one is by somebody else.
    static constexpr std::string_view sql =
        "SELECT a.id, q.id, q.author, q.type, q.text FROM message a JOIN message q "
        "ON (q.id = a.replyTo OR q.sentId = a.replyTo) AND +q.conv = a.conv "
        "WHERE a.id IN (SELECT value FROM json_each(?1)) AND (a.answered IS NULL OR "
        "instr(' ' || a.answered || ' ', ' ' || iif(q.author = '', ?2, q.author) || ' ') > 0) "
        "ORDER BY q.sentId IS NOT NULL";
    static sqlite::Result<Quoted> from_row(const sqlite::Row& row) {
        Quoted quoted;
        TRY(row.read(0, quoted.answer));
        TRY(row.read(1, quoted.id));
        TRY(row.read(2, quoted.author));
        TRY(row.read(3, quoted.type));
        TRY(row.read(4, quoted.text));
        return quoted;
    }
};

/// Everything that belongs to a list of messages, read with one statement for each type.
class Belongings {
public:
    static sqlite::Result<Belongings> read(const MessengerState& state, sqlite::Connection& db,
                                           const std::vector<MessageRow>& messages) {
        Belongings found(state.account());
        found.m_own_name = settings::text(db, "name");
        TRY(found.read_quoted(db, messages));
        found.m_files = TRY(file_views(state, db, ids(messages, &MessageRow::file_id)));
        TRY(found.read_reactions(db, messages));
        found.m_polls = TRY(load_polls(db, state.account(), messages));
        TRY(found.read_receipts(state, db, messages));
        TRY(found.read_names(db, messages));
        return found;
    }

    MessageEntry entry(MessageRow message) {
        auto author_name = name_of(message.author, message.id);
        MessageEntry entry{.id = std::move(message.id),
                           .conversation = std::move(message.conv),
                           .ts = message.ts,
                           .kind = message.type,
                           .status = message.status,
                           .mine = message.author.empty(),
                           .author = message.author.empty() ? m_own : message.author,
                           .author_name = std::move(author_name),
                           .text = std::move(message.text),
                           .file = {},
                           .reply = {},
                           .forwarded_from = std::move(message.fwd),
                           .reactions = {},
                           .error = std::move(message.error),
                           .edited_at = message.edited_at,
                           .expires_at = message.expires_at};
        if (message.reply_to)
            entry.reply = reply_preview(entry.id, std::move(*message.reply_to));
        if (message.file_id)
            if (auto file = m_files.find(*message.file_id); file != m_files.end())
                entry.file = file->second;
        if (auto reactions = m_reactions.find(entry.id); reactions != m_reactions.end())
            entry.reactions = std::move(reactions->second);
        if (auto poll = m_polls.find(entry.id); poll != m_polls.end())
            entry.poll = std::move(poll->second);
        if (auto receipts = m_receipts.find(entry.id); receipts != m_receipts.end())
            entry.receipts = std::move(receipts->second);
        if (message.mentions)
            entry.mentions = mentions::from_column(*message.mentions);
        entry.everyone = message.everyone;
        entry.mentions_me = message.mentions_me;
        return entry;
    }

private:
    explicit Belongings(const AccountId& own) : m_own(own) {}

    sqlite::Result<void> read_quoted(sqlite::Connection& db, const std::vector<MessageRow>& messages) {
        auto answers = [](const MessageRow& message) { return message.reply_to.has_value(); };
        return db.each<Quoted>(
            [&](Quoted&& quoted) { m_quoted.emplace(quoted.answer, std::move(quoted)); }, Quoted::sql,
            id_list(messages | std::views::filter(answers) | std::views::transform(&MessageRow::id)), m_own);
    }

    sqlite::Result<void> read_reactions(sqlite::Connection& db, const std::vector<MessageRow>& messages) {
        static const auto sql = ReactionRow::select_sql() +
                                " WHERE msg IN (SELECT value FROM json_each(?)) ORDER BY emoji, rowid";
        return db.each<ReactionRow>(
            [&](ReactionRow&& reaction) {
                auto& groups = m_reactions[reaction.msg];
                if (groups.empty() || groups.back().emoji != reaction.emoji)
                    groups.push_back({.emoji = std::move(reaction.emoji), .authors = {}});
                auto& group = groups.back();
                group.authors.push_back(reaction.author.empty() ? m_own : std::move(reaction.author));
                group.mine = group.mine || group.authors.back() == m_own;
            },
            sql, id_list(messages | std::views::transform(&MessageRow::id)));
    }

    /// For the user's messages in groups. Large files have their own way of showing who has them.
    sqlite::Result<void> read_receipts(const MessengerState& state, sqlite::Connection& db,
                                       const std::vector<MessageRow>& messages) {
        std::map<std::string, std::vector<std::string>> sent;
        for (const auto& message : messages)
            if (message.author.empty() && !traits_of(message.type).is_event &&
                message.status != MessageStatus::Failed &&
                conversation_kind(message.conv) == ChatKind::Group && !has_large_file(message))
                sent[message.conv].push_back(message.id);
        for (const auto& [conversation, ids] : sent)
            m_receipts.merge(TRY(load_receipts(state, db, conversation, ids)));
        return {};
    }

    bool has_large_file(const MessageRow& message) const {
        const auto file = message.file_id ? m_files.find(*message.file_id) : m_files.end();
        if (file == m_files.end() || file->second.size <= 2048)
            return false;
        const auto kind = file->second.kind;
        return kind != FileKind::Sticker && kind != FileKind::Voice && kind != FileKind::Round;
    }

    sqlite::Result<void> read_names(sqlite::Connection& db, const std::vector<MessageRow>& messages) {
        std::set<AccountId> authors;
        for (const auto& message : messages)
            authors.insert(message.author);
        for (const auto& [id, quoted] : m_quoted)
            authors.insert(quoted.author);
        authors.erase(AccountId());
        m_names = TRY(names::display_names(db, {authors.begin(), authors.end()}));
        return read_strangers(db, messages);
    }

    /// Members pass on messages from before the user joined, and could invent people who wrote them.
    sqlite::Result<void> read_strangers(sqlite::Connection& db, const std::vector<MessageRow>& messages) {
        std::vector<std::string> ids;
        for (const auto& message : messages)
            if (message.status.text() == "history")
                ids.push_back(message.id);
        for (const auto& [answer, quoted] : m_quoted)
            ids.push_back(quoted.id);
        return db.each<std::string>([&](std::string&& id) { m_by_strangers.insert(std::move(id)); },
                                    "SELECT id FROM message m WHERE id IN (SELECT value FROM json_each(?)) "
                                    "AND status = 'history' AND author <> '' AND NOT EXISTS "
                                    "(SELECT 1 FROM member p WHERE p.conv = m.conv AND p.account = m.author) "
                                    "AND NOT EXISTS (SELECT 1 FROM groupPerson p WHERE p.conv = m.conv "
                                    "AND p.account = m.author AND p.goneAt IS NOT NULL)",
                                    id_list(ids));
    }

    /// The ids in a column that may be empty.
    static std::string ids(const std::vector<MessageRow>& messages,
                           std::optional<std::string> MessageRow::* column) {
        auto has_one = [=](const MessageRow& message) { return (message.*column).has_value(); };
        auto id = [=](const MessageRow& message) -> const std::string& { return *(message.*column); };
        return id_list(messages | std::views::filter(has_one) | std::views::transform(id));
    }

    std::string name_of(const AccountId& author, const std::string& message) const {
        const auto& name = author.empty() ? m_own_name : m_names.at(author);
        return m_by_strangers.contains(message) ? fmt::format("Not in this group: {}", name) : name;
    }

    ReplyPreview reply_preview(std::string_view answer, std::string id) const {
        const auto found = m_quoted.find(answer);
        if (found == m_quoted.end())
            return {.id = std::move(id), .missing = true, .author_name = {}, .text = {}, .kind = {}};
        const auto& quoted = found->second;
        return {.id = quoted.id,
                .author = quoted.author.empty() ? m_own : quoted.author,
                .author_name = name_of(quoted.author, quoted.id),
                .text = quoted.text,
                .kind = quoted.type,
                .mine = quoted.author.empty()};
    }

    AccountId m_own;
    std::string m_own_name;
    ById<Quoted> m_quoted;
    std::map<std::string, FileView> m_files;
    ById<std::vector<ReactionGroup>> m_reactions;
    ById<PollView> m_polls;
    ById<MessageReceipts> m_receipts;
    std::map<AccountId, std::string> m_names;
    std::set<std::string> m_by_strangers; ///< messages by people who were never in the group with the user
};

} // namespace

sqlite::Result<std::vector<MessageEntry>> message_entries(const MessengerState& state, sqlite::Connection& db,
                                                          std::vector<MessageRow> messages) {
    auto belongings = TRY(Belongings::read(state, db, messages));
    std::vector<MessageEntry> entries;
    entries.reserve(messages.size());
    for (auto& message : messages)
        entries.push_back(belongings.entry(std::move(message)));
    return entries;
}

} // namespace velmo
