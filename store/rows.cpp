/*
 * Holds the few row functions that need more than the statements built by Record: starting a chat,
 * joining a file's blocks and choosing a name to show.
 */
#include "store/rows.h"

#include "core/text.h"

namespace velmo {

ConversationRow ConversationRow::make(std::string id, ChatKind kind, std::optional<std::string> peer,
                                      std::int64_t time) {
    return {.id = std::move(id), .kind = kind, .peer = std::move(peer), .created_at = time, .last_ts = time};
}

sqlite::Result<std::optional<Bytes>> FileRow::read_content(sqlite::Connection& db, std::string_view id) {
    auto file = TRY(get(db, id));
    // The sender may lie about the size, so memory is only reserved for the blocks that are stored.
    auto stored =
        TRY(db.one<std::int64_t>("SELECT coalesce(sum(length(data)), 0) FROM fileBlock WHERE file = ?", id));
    // Only the total length is compared, so a file with a missing block counts as incomplete, but
    // the hash isn't checked.
    if (!file || stored != file->size)
        return std::nullopt;
    Bytes content;
    content.reserve(static_cast<std::size_t>(stored));
    TRY(db.each<ByteView>([&](ByteView block) { content.insert(content.end(), block.begin(), block.end()); },
                          "SELECT data FROM fileBlock WHERE file = ? ORDER BY idx", id));
    return content;
}

std::string display_name(std::string_view name, const std::optional<std::string>& alias) {
    // A missing alias and a blank one both end up empty here, so both fall back to name.
    auto trimmed = alias ? text::trim(*alias) : std::string_view();
    return std::string(trimmed.empty() ? name : trimmed);
}

} // namespace velmo
