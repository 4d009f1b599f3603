/*
 * Turns what a message says of its file into a stored row, and notes which accounts have confirmed
 * that they have a file. store() builds the row with row_of(), looks for the content with
 * content_at_hand(), then writes the row and, if there is any, the content. It doesn't check the
 * size or the id itself, so is_acceptable() has to be asked first. The confirmations are kept
 * apart from the row, in one meta entry per file that holders(), add_holder() and remove() share.
 */
#include "messenger/records/file_rows.h"

#include "core/base64url.h"
#include "core/file_names.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/text.h"
#include "store/blocks.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <ranges>

namespace velmo::file_rows {
namespace {

// These sizes are in bytes: 1 TiB, 1 MiB and 32 MiB.
constexpr std::int64_t largest_file = 1LL << 40;
constexpr std::int64_t largest_sticker = 1LL << 20;
constexpr std::int64_t largest_known_picture = 32LL << 20;
constexpr std::size_t longest_mime = 100;
constexpr double longest_duration = 24.0 * 60 * 60;

std::string holders_of(std::string_view id) { return fmt::format("got.{}", id); }

// A missing text and one that can't be decoded give the same result, so a bad thumbnail or key
// leaves its column empty and doesn't keep the row from being stored.
std::optional<Bytes> decoded(const std::optional<std::string>& text) {
    return text ? b64url_decode(*text) : std::nullopt;
}

// Negative, infinite and NaN values count as no duration. Longer ones are cut to a day: 90000
// becomes 86400.
std::optional<double> duration_of(const FileRef& file) {
    if (!file.duration || !std::isfinite(*file.duration) || *file.duration < 0)
        return std::nullopt;
    return std::min(*file.duration, longest_duration);
}

bool is_sticker(const FileRef& file) {
    return kind_of<FileKind>(file.kind) == FileKind::Sticker && file.size <= largest_sticker &&
           file.sticker && sticker_set_id_ok(file.sticker->set);
}

void describe_sticker(const StickerRef& sticker, FileRow& row) {
    auto title = text::clean_title(sticker.title);
    row.sticker_set = sticker.set;
    row.sticker_title = title.empty() ? "Stickers" : std::move(title);
    if (sticker.emoji)
        row.sticker_emoji = text::emoji_only(*sticker.emoji);
}

// A sticker that fails is_sticker(), for example one of 2 MiB or without a valid set, is stored as
// an ordinary image. A row of the kind Sticker therefore has its set and title filled in by
// row_of().
Word<FileKind> stored_kind(const FileRef& file) {
    Word<FileKind> kind(file.kind);
    if (kind == FileKind::StickerSet) // whole sticker sets were once sent as messages
        return FileKind::File;
    if (kind == FileKind::Sticker && !is_sticker(file))
        return FileKind::Image;
    return kind;
}

FileRow row_of(const FileRef& file, std::string_view message) {
    FileRow row;
    row.id = file.id;
    row.msg = message;
    row.name = received_file_name(file.name);
    row.mime = text::clip(file.mime, longest_mime);
    row.size = file.size;
    row.kind = stored_kind(file);
    row.sha256 = file.sha256;
    row.thumb = decoded(file.thumb);
    row.key = decoded(file.key);
    row.blob = file.blob;
    row.get_token = file.get;
    row.duration = duration_of(file);
    if (is_sticker(file))
        describe_sticker(*file.sticker, row);
    row.state = FileState::Remote;
    return row;
}

/// Whether these bytes are the content of the file, whoever sent them.
bool are_content(const Bytes& bytes, const FileRow& row) {
    // The cheap comparison of sizes comes first, so bytes of the wrong length are never hashed. A
    // negative size matches nothing, because cmp_equal() doesn't convert it to unsigned.
    return std::cmp_equal(bytes.size(), row.size) && b64url(sha256(bytes)) == row.sha256;
}

sqlite::Result<std::optional<Bytes>> content_at_hand(sqlite::Connection& db, const FileRef& file,
                                                     const FileRow& row) {
    // Included content that doesn't match the size and hash isn't an error: the search goes on as
    // if it hadn't been there.
    if (auto bytes = decoded(file.inline_content); bytes && are_content(*bytes, row))
        return bytes;
    if ((row.kind != FileKind::Image && row.kind != FileKind::Sticker) || row.size < 1 ||
        row.size > largest_known_picture)
        return std::nullopt;
    // The data is hashed again even though it was found by its hash, so an entry whose data
    // doesn't match is passed over.
    for (const auto* sql :
         {"SELECT data FROM sticker WHERE sha = ? LIMIT 1", "SELECT data FROM gif WHERE sha = ?"})
        if (auto bytes = TRY(db.first<Bytes>(sql, row.sha256)); bytes && are_content(*bytes, row))
            return bytes;
    return std::nullopt;
}

} // namespace

sqlite::Result<std::optional<SentFile>> with_message(sqlite::Connection& db, std::string_view id) {
    auto file = TRY(FileRow::get(db, id));
    if (!file || !file->msg)
        return std::nullopt;
    auto message = TRY(MessageRow::get(db, *file->msg));
    if (!message)
        return std::nullopt;
    return SentFile{.file = std::move(*file), .message = std::move(*message)};
}

sqlite::Result<std::set<AccountId>> holders(sqlite::Connection& db, std::string_view id) {
    std::set<AccountId> accounts;
    const auto stored = TRY(Store::get_meta(db, holders_of(id))).value_or(Bytes());
    for (const auto part : std::views::split(text_of(stored), ' '))
        if (!part.empty())
            accounts.emplace(part.begin(), part.end());
    return accounts;
}

// The whole list is read, extended and written back, so both steps must be in one transaction. It
// is stored sorted and separated by spaces: adding "a" to "b" writes "a b". An id must not contain
// a space, or it would be read back as two.
sqlite::Result<bool> add_holder(sqlite::Connection& db, std::string_view id, const AccountId& account) {
    auto accounts = TRY(holders(db, id));
    if (!accounts.insert(account).second)
        return false;
    TRY(Store::set_meta(db, holders_of(id), bytes_of(fmt::format("{}", fmt::join(accounts, " ")))));
    return true;
}

sqlite::Result<void> remove(sqlite::Connection& db, std::string_view id) {
    // Without this, a later file with the same id would start with the confirmations of the old
    // one.
    TRY(db.run("DELETE FROM meta WHERE key = ?", holders_of(id)));
    TRY(db.run("DELETE FROM file WHERE id = ?", id));
    return {};
}

bool is_acceptable(const FileRef& file) {
    return file.size >= 0 && file.size <= largest_file && is_plain_id(file.id);
}

sqlite::Result<void> store(sqlite::Connection& db, const FileRef& file, std::string_view message) {
    auto row = row_of(file, message);
    // This comes before the insert because the row is written with its final state. If writing the
    // blocks fails afterwards, the caller must roll back, or a row marked complete would be left
    // without its content.
    const auto content = TRY(content_at_hand(db, file, row));
    if (content) {
        row.state = FileState::Complete;
        row.progress = 1;
    }
    TRY(row.insert(db));
    return content ? blocks::insert(db, row.id, *content) : sqlite::Result<void>();
}

} // namespace velmo::file_rows
