#include "messenger/transfers/reading_in.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/progress.h"
#include "messenger/transfers/saving.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"

#include <algorithm>
#include <atomic>

namespace velmo::sending {
namespace {

/// A program can only have about a thousand files open, and the user may choose more.
constexpr int most_open_files = 300;
std::atomic<int> open_files = 0;

class OpenContent {
public:
    explicit OpenContent(NewContent content) : m_content(std::move(content)) { ++open_files; }
    OpenContent(const OpenContent&) = delete;
    OpenContent& operator=(const OpenContent&) = delete;
    ~OpenContent() { --open_files; }

    Result<Bytes> read(std::uint32_t block) const {
        return m_content.read(block * blocks::block_size, blocks::block_size);
    }

private:
    const NewContent m_content;
};

/// Copies the content a few blocks at a time.
class ContentCopy {
public:
    ContentCopy(std::shared_ptr<MessengerState> state, std::string conversation, const FileRow& file,
                ReadBlock read)
        : m_state(state), m_id(file.id), m_read(std::move(read)), m_expected(blocks::count_for(file.size)),
          m_progress(std::move(state), std::move(conversation), m_id, false) {}

    /// Returns false after the last block, or if the file was deleted in the meantime.
    Result<bool> copy_some() {
        std::vector<rtc::Block> blocks;
        while (blocks.size() < content::at_once && !m_ended) {
            auto block = TRY(m_read(m_next));
            m_ended = std::cmp_less(block.size(), blocks::block_size);
            if (block.empty() && m_next > 0)
                break;
            m_hash.add(block);
            m_size += std::ssize(block);
            blocks.push_back({m_next++, std::move(block)});
        }
        const auto progress = std::min(1.0, static_cast<double>(m_next) / static_cast<double>(m_expected));
        m_kept = TRY(content::store(*m_state, m_id, blocks, progress));
        m_progress.tell(progress);
        return m_kept && !m_ended;
    }

    /// Returns false if there is nothing left to send.
    Result<bool> finish() {
        if (!m_kept)
            return false;
        return m_state->store->write([&](sqlite::Connection& db) -> Result<bool> {
            TRY(db.run("DELETE FROM fileOrigin WHERE file = ?", m_id));
            return TRY(db.run("UPDATE file SET sha256 = ?, size = ? WHERE id = ?", b64url(m_hash.finish()),
                              m_size, m_id)) > 0;
        });
    }

private:
    const std::shared_ptr<MessengerState> m_state;
    const std::string m_id;
    const ReadBlock m_read;
    const std::int64_t m_expected;
    Progress m_progress;
    Sha256 m_hash;
    std::int64_t m_size = 0;
    std::uint32_t m_next = 0;
    bool m_ended = false;
    bool m_kept = true;
};

} // namespace

ReadBlock reader_of(MessengerState& state, NewContent content, const FileRow& file) {
    if (content.is_file() && open_files >= most_open_files)
        return [state = &state, file,
                reader = std::make_shared<ReadBlock>()](std::uint32_t block) -> Result<Bytes> {
            if (!*reader)
                *reader = TRY(open_again(*state, file));
            return (*reader)(block);
        };
    return [content = std::make_shared<const OpenContent>(std::move(content))](std::uint32_t block) {
        return content->read(block);
    };
}

ReadBlock reader_of(MessengerState& state, content::Source source) {
    return [state = &state, source = std::move(source)](std::uint32_t block) {
        return source.read(*state, block);
    };
}

sqlite::Result<void> add_origin(sqlite::Connection& db, const std::string& file, const Origin& origin) {
    const auto& path = origin.path.native();
    TRY(db.run("INSERT INTO fileOrigin(file, path, modified, forwarded) VALUES (?, ?, ?, ?)", file,
               Bytes(path.begin(), path.end()), origin.modified, origin.forwarded));
    return {};
}

Result<ReadBlock> open_again(MessengerState& state, const FileRow& file) {
    const auto noted = TRY(state.store->read([&](sqlite::Connection& db) {
        return db.first<std::tuple<Bytes, std::int64_t, std::string>>(
            "SELECT path, modified, forwarded FROM fileOrigin WHERE file = ?", file.id);
    }));
    if (!noted)
        return std::unexpected(MessengerError::NotHere);
    const auto& [path, modified, forwarded] = *noted;
    if (path.empty()) {
        const auto original =
            TRY(state.store->read([&](sqlite::Connection& db) { return FileRow::get(db, forwarded); }));
        if (!original)
            return std::unexpected(MessengerError::NotHere);
        return reader_of(state, TRY(saving::find_content(state, *original)));
    }
    auto content = TRY(NewContent::open(std::filesystem::path(std::string(path.begin(), path.end()))));
    if (content.size() != file.size || content.modified() != modified)
        return std::unexpected(MessengerError::NotHere);
    return [content = std::make_shared<const OpenContent>(std::move(content))](std::uint32_t block) {
        return content->read(block);
    };
}

awaitable<Result<bool>> read_in(std::shared_ptr<MessengerState> state, std::string conversation, FileRow file,
                                ReadBlock read) {
    const auto turn = co_await state->transfers.reading_in.lock();
    ContentCopy copy(state, std::move(conversation), file, std::move(read));
    for (;;) {
        const auto more = co_await on(state->workers, [&] { return copy.copy_some(); });
        if (!more)
            co_return std::unexpected(more.error());
        if (!*more)
            co_return copy.finish();
    }
}

} // namespace velmo::sending
