#include "messenger/messages.h"

#include "messenger/engine/read.h"
#include "messenger/views/message_entries.h"

namespace velmo::views {
namespace {

const MessageCursor behind_all{.ts = std::numeric_limits<std::int64_t>::max(), .id = {}};

} // namespace

Result<std::vector<MessageEntry>> message_page(const Messenger& messenger, std::string_view conversation,
                                               std::size_t count,
                                               const std::optional<MessageCursor>& before) {
    static const auto sql =
        MessageRow::select_sql() + " WHERE conv = ? AND (ts, id) < (?, ?) ORDER BY ts DESC, id DESC LIMIT ?";
    return read(messenger, "messages",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<MessageEntry>> {
                    const auto& end = before ? *before : behind_all;
                    auto rows = TRY(db.all<MessageRow>(sql, conversation, end.ts, end.id,
                                                       static_cast<std::int64_t>(count)));
                    std::ranges::reverse(rows);
                    return TRY(message_entries(state, db, std::move(rows)));
                });
}

Result<std::vector<MessageEntry>> messages_after(const Messenger& messenger, std::string_view conversation,
                                                 const MessageCursor& after, std::size_t count) {
    static const auto sql =
        MessageRow::select_sql() + " WHERE conv = ? AND (ts, id) > (?, ?) ORDER BY ts, id LIMIT ?";
    return read(messenger, "messages",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<MessageEntry>> {
                    return TRY(message_entries(state, db,
                                               TRY(db.all<MessageRow>(sql, conversation, after.ts, after.id,
                                                                      static_cast<std::int64_t>(count)))));
                });
}

Result<std::vector<MessageEntry>> messages_with_files(const Messenger& messenger,
                                                      std::string_view conversation, std::size_t count) {
    static const auto sql =
        MessageRow::select_sql() + " WHERE conv = ? AND fileId IS NOT NULL ORDER BY ts DESC, id DESC LIMIT ?";
    return read(
        messenger, "files",
        [&](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<MessageEntry>> {
            auto messages = TRY(message_entries(
                state, db, TRY(db.all<MessageRow>(sql, conversation, static_cast<std::int64_t>(count)))));
            std::erase_if(messages, [](const MessageEntry& message) { return !message.file; });
            return messages;
        });
}

std::optional<MessageEntry> message(const Messenger& messenger, std::string_view id) {
    return read(messenger, "a message",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<MessageEntry>> {
                    auto row = TRY(MessageRow::get(db, id));
                    if (!row)
                        return std::nullopt;
                    return std::move(TRY(message_entries(state, db, {std::move(*row)})).front());
                })
        .value_or(std::nullopt);
}

} // namespace velmo::views
