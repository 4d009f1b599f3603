#include "messenger/search.h"

#include "core/fold.h"
#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/read.h"
#include "messenger/views/message_entries.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <limits>

namespace velmo::views {
namespace {

constexpr std::size_t most_words = 16;
constexpr std::int64_t most_places = 2000;
/// Up to this number, sorting the results is faster than going through the messages by time.
constexpr std::int64_t few_hits = 1000;

struct Search {
    std::string text;
    std::optional<std::string> conversation; ///< nothing: all except secret ones
    std::int64_t count;
    std::optional<MessageCursor> before;
};

/// Treats each typed word as the beginning of a word. Only letters and digits end up between the quotes, so
/// nothing that is typed can act as an operator.
std::string query_of(std::string_view text) {
    std::string query;
    for (const auto word : text::words(text, most_words))
        query += fmt::format("\"{}\"* ", text::fold_words(word));
    return query;
}

/// A message that may match.
struct Candidate {
    std::int64_t row = 0;
    MessageCursor place;

    static sqlite::Result<Candidate> from_row(const sqlite::Row& row) {
        Candidate message;
        TRY(row.read(0, message.row));
        TRY(row.read(1, message.place.ts));
        TRY(row.read(2, message.place.id));
        return message;
    }
};

/// The newest messages before a position that meet the condition.
sqlite::Result<std::vector<Candidate>> candidates(sqlite::Connection& db, const Search& search,
                                                  const MessageCursor& before, std::string_view index,
                                                  std::int64_t count, std::string_view condition = "?5 = ''",
                                                  const std::string& value = {}) {
    const auto* where = search.conversation
                            ? "conv = ?1"
                            : "?1 IS NULL AND conv NOT GLOB 's:*' AND conv IN (SELECT id FROM conversation)";
    return db.all<Candidate>(fmt::format("SELECT rowid, ts, id FROM message {} WHERE {} "
                                         "AND (ts, id) < (?2, ?3) AND {} ORDER BY ts DESC, id DESC LIMIT ?4",
                                         index, where, condition),
                             search.conversation, before.ts, before.id, count, value);
}

/// The positions of the results, newest first. The index is only queried once, because collecting all words
/// with the typed beginnings is most of the work.
sqlite::Result<std::vector<MessageCursor>> find(sqlite::Connection& db, const Search& search) {
    std::vector<MessageCursor> found;
    const auto query = query_of(search.text);
    if (query.empty())
        return found;
    const auto hits = TRY(db.all<std::int64_t>(
        "SELECT rowid FROM messageSearch WHERE messageSearch MATCH ? ORDER BY rowid", query));
    auto before =
        search.before.value_or(MessageCursor{.ts = std::numeric_limits<std::int64_t>::max(), .id = {}});
    if (std::ssize(hits) <= few_hits) {
        for (auto& hit : TRY(candidates(db, search, before, "NOT INDEXED", search.count,
                                        "rowid IN (SELECT value FROM json_each(?5))",
                                        fmt::format("[{}]", fmt::join(hits, ",")))))
            found.push_back(std::move(hit.place));
        return found;
    }
    const auto* by_time = search.conversation ? "INDEXED BY message_conv_ts_id" : "INDEXED BY message_ts_id";
    for (bool more = true; more && std::ssize(found) < search.count;) {
        const auto messages = TRY(candidates(db, search, before, by_time, few_hits));
        more = std::ssize(messages) == few_hits;
        for (const auto& [row, place] : messages)
            if (std::ssize(found) < search.count && std::ranges::binary_search(hits, row))
                found.push_back(place);
        if (more)
            before = messages.back().place;
    }
    return found;
}

/// Searches on the messenger's threads, in parallel with what the window reads.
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
    std::vector<MessageRow> found;
    for (const auto& place : TRY(find(db, search)))
        if (auto message = TRY(MessageRow::get(db, place.id)))
            found.push_back(std::move(*message));
    return TRY(message_entries(state, db, std::move(found)));
}

Result<std::vector<MessageCursor>> read_places(MessengerState&, sqlite::Connection& db,
                                               const Search& search) {
    return TRY(find(db, search));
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
