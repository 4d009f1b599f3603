#include "messenger/search.h"

#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/views/message_entries.h"
#include "messenger/views/read.h"

#include <fmt/format.h>

#include <limits>

namespace velmo::views {
namespace {

constexpr std::size_t most_words = 16;
constexpr std::int64_t most_places = 2000;
/// Up to here it is faster to sort what was found than to walk through the messages by time.
constexpr std::int64_t few_hits = 1000;

struct Search {
    std::string text;
    std::optional<std::string> conversation; ///< none: all but the secret ones
    std::int64_t count;
    std::optional<MessageCursor> before;
};

/// Each word typed as the beginning of a word. Only letters and digits get between the quotes, so that
/// nothing typed can act as an operator.
std::string query_of(std::string_view text) {
    std::string query;
    for (const auto word : text::words(text, most_words))
        query += fmt::format("\"{}\"* ", word);
    return query;
}

/// The found messages, the newest first.
template <class Row>
sqlite::Result<std::vector<Row>> find(sqlite::Connection& db, const std::string& select,
                                      const Search& search) {
    const auto query = query_of(search.text);
    if (query.empty())
        return std::vector<Row>();
    const auto hits = TRY(db.one<std::int64_t>("SELECT count(*) FROM (SELECT 1 FROM messageSearch "
                                               "WHERE messageSearch MATCH ? LIMIT ?)",
                                               query, few_hits + 1));
    const auto* by_time = search.conversation ? "INDEXED BY message_conv_ts_id" : "INDEXED BY message_ts_id";
    const auto sql =
        fmt::format("{} {} WHERE {} AND (ts, id) < (?3, ?4) "
                    "AND rowid IN (SELECT rowid FROM messageSearch WHERE messageSearch MATCH ?1) "
                    "ORDER BY ts DESC, id DESC LIMIT ?5",
                    select, hits > few_hits ? by_time : "NOT INDEXED",
                    search.conversation ? "conv = ?2" : "?2 IS NULL AND conv NOT GLOB 's:*'");
    const auto end =
        search.before.value_or(MessageCursor{.ts = std::numeric_limits<std::int64_t>::max(), .id = {}});
    return db.all<Row>(sql, query, search.conversation, end.ts, end.id, search.count);
}

/// Searches on the messenger's threads, and beside what the window reads.
template <class Value>
Operation<std::vector<Value>> run(const Messenger& messenger, Search search,
                                  Result<std::vector<Value>> (*read)(MessengerState&, sqlite::Connection&,
                                                                     const Search&)) {
    return at_once(messenger.state(), [=](MessengerState& state) {
        return logged("found messages", state.store->read_aside(
                                            [&](sqlite::Connection& db) { return read(state, db, search); }));
    });
}

Result<std::vector<MessageEntry>> read_messages(MessengerState& state, sqlite::Connection& db,
                                                const Search& search) {
    auto found = TRY(find<MessageRow>(db, MessageRow::select_sql(), search));
    return TRY(message_entries(state, db, std::move(found)));
}

Result<std::vector<MessageCursor>> read_places(MessengerState&, sqlite::Connection& db,
                                               const Search& search) {
    using Place = std::tuple<std::int64_t, std::string>;
    std::vector<MessageCursor> places;
    for (auto& [ts, id] : TRY(find<Place>(db, "SELECT ts, id FROM message", search)))
        places.push_back({ts, std::move(id)});
    return places;
}

} // namespace

Operation<std::vector<MessageEntry>> search(const Messenger& messenger, std::string text,
                                            std::optional<std::string> conversation, std::size_t count,
                                            std::optional<MessageCursor> before) {
    return run(
        messenger,
        {std::move(text), std::move(conversation), static_cast<std::int64_t>(count), std::move(before)},
        read_messages);
}

Operation<std::vector<MessageCursor>> find_in_chat(const Messenger& messenger, std::string text,
                                                   std::string conversation) {
    return run(messenger, {std::move(text), std::move(conversation), most_places, {}}, read_places);
}

} // namespace velmo::views
