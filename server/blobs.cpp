/*
 * Keeps uploaded files in a folder, with a database row for each that holds its size, its progress
 * and the digests of two tokens. create() makes the row and hands out the tokens; put() then
 * appends parts strictly in order, and get() serves ranges once everything is there. Both check
 * the row and touch the file within the same database call. Deleting goes through remove(), which
 * takes the rows first and then their files.
 */
#include "server/blobs.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/ids.h"
#include "platform/descriptor.h"

#include <fmt/format.h>

#include <charconv>
#include <fcntl.h>

namespace velmo::server {

namespace {

// A sealed block has 262,144 + 16 = 262,160 bytes, which makes the largest part 4,194,560 bytes.
constexpr std::int64_t block = 262'144;
constexpr std::int64_t tag = 16;
/// Clients upload 16 sealed blocks at a time and download one.
constexpr std::size_t largest_part = 16 * (block + tag);

struct BlobRow {
    std::int64_t size = 0;
    // How many bytes have been written, and so the only offset at which the next part is accepted.
    std::int64_t stored = 0;
    Bytes put;
    Bytes get;

    static sqlite::Result<BlobRow> from_row(const sqlite::Row& row) {
        BlobRow blob;
        // The indexes follow the order of the columns in find(), so both must change together.
        TRY(row.read(0, blob.size));
        TRY(row.read(1, blob.stored));
        TRY(row.read(2, blob.put));
        TRY(row.read(3, blob.get));
        return blob;
    }
};

// An error means that the database failed; an empty optional means that there is no such blob.
sqlite::Result<std::optional<BlobRow>> find(sqlite::Connection& database, const std::string& id) {
    return database.first<BlobRow>("SELECT size, stored, put, get FROM blob WHERE id = ?", id);
}

/// Only digests of the tokens are stored, so reading the database isn't enough to use them.
bool opens(std::string_view token, ByteView digest) {
    return Secret<32>::from(digest) == Secret<32>(sha256(bytes_of(token)));
}

template <class Number> std::optional<Number> number_of(std::string_view text) {
    Number number = 0;
    // The whole text must be a number that fits: an empty text, "12x" and a number that is too
    // large all give nothing.
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    bool whole = error == std::errc() && end == text.data() + text.size();
    return whole ? std::optional(number) : std::nullopt;
}

struct Range {
    std::int64_t first = 0;
    std::int64_t last = 0;
    // One is added after the cast, so even a range from 0 to the largest 64-bit integer doesn't
    // overflow.
    std::size_t size() const { return static_cast<std::size_t>(last - first) + 1; }
};

/// Parses "bytes=A-B", which includes both ends.
std::optional<Range> range_of(std::string_view text) {
    constexpr std::string_view unit = "bytes=";
    auto dash = text.find('-');
    if (!text.starts_with(unit) || dash == text.npos)
        return std::nullopt;
    auto first = number_of<std::int64_t>(text.substr(unit.size(), dash - unit.size()));
    auto last = number_of<std::int64_t>(text.substr(dash + 1));
    // Both ends are required, so "bytes=500-" and "bytes=-500" are rejected although HTTP knows
    // them.
    if (!first || !last || *first < 0 || *last < *first)
        return std::nullopt;
    return Range{*first, *last};
}

bool write_part(const std::filesystem::path& path, std::int64_t offset, std::string_view part) {
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    if (offset == 0) {
        // A new file is only safely on disk once its folder has been flushed.
        Descriptor folder(::open(path.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!folder || ::fsync(folder.number()) != 0)
            return false;
    }
    while (file && !part.empty()) {
        // pwrite() may write less than it was given, so the loop goes on with the rest.
        auto written = ::pwrite(file.number(), part.data(), part.size(), offset);
        if (written <= 0)
            return false;
        part.remove_prefix(static_cast<std::size_t>(written));
        offset += written;
    }
    // Only flushed bytes count as written, because put() raises `stored` on the strength of this
    // result.
    return file && ::fdatasync(file.number()) == 0;
}

std::optional<std::string> read_range(const std::filesystem::path& path, Range range) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    std::string bytes(range.size(), '\0');
    std::size_t done = 0;
    while (file && done < bytes.size()) {
        auto count = ::pread(file.number(), bytes.data() + done, bytes.size() - done,
                             range.first + static_cast<std::int64_t>(done));
        // Zero means that the file ends too early. The range then fails as a whole instead of
        // coming back padded with zeros.
        if (count <= 0)
            return std::nullopt;
        done += static_cast<std::size_t>(count);
    }
    return file ? std::optional(std::move(bytes)) : std::nullopt;
}

/// Whether a part may be appended, as an HTTP status.
unsigned admit(const std::optional<BlobRow>& blob, std::string_view token, std::int64_t offset,
               std::size_t size) {
    // An unknown blob and a wrong token get the same status, so the answer doesn't tell which ids
    // exist.
    if (!blob || !opens(token, blob->put))
        return 404;
    if (offset != blob->stored)
        return 409;
    // With a size of 1000 and 600 stored, a part of 400 bytes at offset 600 is admitted, while one
    // of 401 gets 413.
    return std::cmp_greater(size, blob->size - blob->stored) ? 413 : 200;
}

} // namespace

// `ts` is set once, at creation, and drop_before() goes by it, so uploading parts doesn't prolong
// a blob's life.
const char* const Blobs::schema = R"(
CREATE TABLE IF NOT EXISTS blob (
    id TEXT PRIMARY KEY,
    owner TEXT NOT NULL,
    ts INTEGER NOT NULL,
    size INTEGER NOT NULL,
    stored INTEGER NOT NULL DEFAULT 0,
    put BLOB NOT NULL,
    get BLOB NOT NULL
) WITHOUT ROWID;
)";

std::int64_t sealed_file_size(std::int64_t size) {
    // Each block that is begun adds a tag, and an empty file still has one block: 0 becomes 16,
    // 262,144 becomes 262,160, and 262,145 becomes 262,177.
    return size + tag * std::max<std::int64_t>(1, (size + block - 1) / block);
}

void Blobs::create(AccountId owner, std::int64_t size, Done<Ticket> done) {
    auto random = [] { return b64url(random_bytes<32>()); };
    Ticket ticket(random(), random(), random());
    m_database.run(
        [ticket, owner = std::move(owner), size,
         now = now_ms()](sqlite::Connection& database) -> sqlite::Result<Ticket> {
            TRY(database.run("INSERT INTO blob(id, owner, ts, size, put, get) VALUES (?, ?, ?, ?, ?, ?)",
                             ticket.blob, owner, now, size, sha256(bytes_of(ticket.put)),
                             sha256(bytes_of(ticket.get))));
            return ticket;
        },
        std::move(done));
}

// The id is copied because the coroutines may outlast the view. They keep the request by
// reference, so it must live until they finish.
boost::asio::awaitable<HttpReply> Blobs::answer(const HttpRequest& request, std::string_view id) {
    if (request.method == "PUT")
        return put(request, std::string(id));
    return get(request, std::string(id));
}

boost::asio::awaitable<HttpReply> Blobs::put(const HttpRequest& request, std::string id) {
    // A missing or malformed offset becomes -1, which never equals `stored` and so ends as 409 if
    // the token is right.
    auto offset = number_of<std::int64_t>(request.offset).value_or(-1);
    // Checked before reading the body, so that only authorised clients can upload.
    auto status = co_await m_database.ask(
        [&, size = request.size](sqlite::Connection& database) -> sqlite::Result<unsigned> {
            return admit(TRY(find(database, id)), request.token, offset, size);
        });
    if (status != 200U)
        co_return HttpReply{.status = status.value_or(500)};
    auto body = co_await request.read_body(largest_part);
    if (!body)
        co_return HttpReply{.status = 413};

    // Checked again because another request may have stored the same part while this body was
    // being read. `stored` has then moved on, and this request gets 409 instead of being counted
    // twice.
    status = co_await m_database.ask([&](sqlite::Connection& database) -> sqlite::Result<unsigned> {
        auto admitted = admit(TRY(find(database, id)), request.token, offset, body->size());
        if (admitted != 200)
            return admitted;
        // The file comes before the row. If the update fails or never happens, the extra bytes
        // aren't counted, and the client can send them again at the same offset.
        if (!write_part(m_folder / id, offset, *body))
            return 507;
        TRY(database.run("UPDATE blob SET stored = stored + ? WHERE id = ?", std::int64_t(body->size()), id));
        return 200;
    });
    co_return HttpReply{.status = status.value_or(500)};
}

boost::asio::awaitable<HttpReply> Blobs::get(const HttpRequest& request, std::string id) {
    auto range = range_of(request.range);
    // Checked before anything is read, since read_range() allocates the whole range in memory.
    if (!range || range->size() > largest_part)
        co_return HttpReply{.status = 416};
    auto reply = co_await m_database.ask([&](sqlite::Connection& database) -> sqlite::Result<HttpReply> {
        auto blob = TRY(find(database, id));
        // A blob that is still being uploaded looks like one that doesn't exist.
        if (!blob || !opens(request.token, blob->get) || blob->stored < blob->size)
            return HttpReply{.status = 404};
        // With a size of 1000, "bytes=900-1999" is cut to 900-999, while "bytes=1000-1999" is left
        // with nothing and gets 416.
        range->last = std::min(range->last, blob->size - 1);
        if (range->first > range->last)
            return HttpReply{.status = 416};
        auto bytes = read_range(m_folder / id, *range);
        if (!bytes)
            return HttpReply{.status = 500};
        return HttpReply{.status = 206,
                         .body = std::move(*bytes),
                         .content_range =
                             fmt::format("bytes {}-{}/{}", range->first, range->last, blob->size)};
    });
    co_return reply ? std::move(*reply) : HttpReply{.status = 500};
}

void Blobs::forget(AccountId owner, Done<bool> done) {
    remove("DELETE FROM blob WHERE owner = ? RETURNING id", std::move(owner), std::move(done));
}

void Blobs::drop_before(std::int64_t ts) {
    remove("DELETE FROM blob WHERE ts < ? RETURNING id", ts, [](auto&&) {});
}

template <class Parameter> void Blobs::remove(std::string_view sql, Parameter parameter, Done<bool> done) {
    // The job may run after remove() has returned, so it owns copies of the folder and the
    // parameter. `sql` is only a view, so callers must pass text that lives long enough, such as a
    // literal.
    m_database.run(
        [folder = m_folder, sql,
         parameter = std::move(parameter)](sqlite::Connection& database) -> sqlite::Result<bool> {
            std::error_code ignored;
            // RETURNING yields the ids of the deleted rows. A blob without any uploaded part has
            // no file, so errors from removing files are ignored.
            for (const auto& id : TRY(database.all<std::string>(sql, parameter)))
                std::filesystem::remove(folder / id, ignored);
            return true;
        },
        std::move(done));
}

} // namespace velmo::server
