#include "messenger/transfers/content.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"
#include "store/free_room.h"

namespace velmo::content {
namespace {

constexpr auto log_target = "velmo_messenger";
constexpr std::uint32_t read_at_once = 16;
constexpr std::int64_t removed_at_once = 8;
/// Between two steps, so that others can write.
constexpr std::chrono::milliseconds between_removals{5};

/// The condition for files that still need their blocks. A file that couldn't be read to its end will never
/// be complete.
constexpr std::string_view has_use_for_blocks = "state <> 'saved' AND NOT (state = 'failed' AND sha256 = '')";

/// Removes a few blocks. Returns false if there are none left, or if the file needs them after all.
Result<bool> remove_some(MessengerState& state, const std::string& file, bool also_useful) {
    static const auto sql = fmt::format("DELETE FROM fileBlock WHERE rowid IN "
                                        "(SELECT rowid FROM fileBlock WHERE file = ?1 LIMIT ?2) "
                                        "AND (?3 OR NOT EXISTS (SELECT 1 FROM file WHERE id = ?1 AND {}))",
                                        has_use_for_blocks);
    return state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        return TRY(db.run(sql, file, removed_at_once, also_useful)) > 0;
    });
}

/// Repeats a step until there is nothing more to do.
awaitable<void> go_on(std::shared_ptr<MessengerState> state, std::function<Result<bool>()> step) {
    for (;;) {
        const auto more = co_await on(state->workers, step);
        if (!more)
            log::warn(log_target, "can't remove what was deleted: {}", more.error().message());
        if (!more || !*more)
            co_return;
        asio::steady_timer pause(co_await asio::this_coro::executor, between_removals);
        co_await pause.async_wait(use_awaitable);
    }
}

awaitable<void> remove(std::shared_ptr<MessengerState> state, std::string file, bool also_useful) {
    co_await go_on(state, [&] { return remove_some(*state, file, also_useful); });
}

/// Steps from file to file rather than from block to block.
Result<std::vector<std::string>> find_unneeded(MessengerState& state) {
    static const auto sql =
        fmt::format("WITH RECURSIVE stored(name) AS (SELECT min(file) FROM fileBlock UNION ALL "
                    "SELECT (SELECT min(file) FROM fileBlock WHERE file > name) FROM stored "
                    "WHERE name IS NOT NULL) "
                    "SELECT name FROM stored WHERE name IS NOT NULL "
                    "AND NOT EXISTS (SELECT 1 FROM file WHERE id = stored.name AND {})",
                    has_use_for_blocks);
    return state.store->read_aside([](sqlite::Connection& db) -> Result<std::vector<std::string>> {
        return TRY(db.all<std::string>(sql));
    });
}

awaitable<void> remove_unneeded(std::shared_ptr<MessengerState> state) {
    const auto turn = co_await state->transfers.tidying.lock();
    state->transfers.will_tidy = false;
    co_await go_on(state, [&]() -> Result<bool> {
        return TRY(state->store->write(conversations::remove_some_left_over));
    });
    const auto files = co_await on(state->workers, [&] { return find_unneeded(*state); });
    if (!files)
        co_return;
    for (const auto& file : *files)
        co_await remove(state, file, false);
    co_await go_on(state,
                   [&]() -> Result<bool> { return TRY(state->store->write(free_room::give_back_some)); });
}

/// Returns false after the last block.
Result<bool> read_some(MessengerState& state, const Source& source, std::uint32_t& next,
                       const std::function<Result<>(ByteView)>& take) {
    for (const auto end = next + read_at_once; next < end; ++next) {
        const auto block = TRY(source.read(state, next));
        if (block.empty())
            return false;
        TRY(take(block));
    }
    return true;
}

} // namespace

std::expected<bool, StoreError> store(MessengerState& state, const std::string& file,
                                      std::span<const rtc::Block> blocks, double progress) {
    return state.store->write([&](sqlite::Connection& db) -> sqlite::Result<bool> {
        if (TRY(db.run("UPDATE file SET progress = ? WHERE id = ? AND state IN ('transferring', 'uploading')",
                       progress, file)) == 0)
            return false;
        for (const auto& block : blocks)
            TRY(blocks::put(db, file, block.index, block.content));
        return true;
    });
}

std::optional<Source> Source::find(const FileRow& file) {
    if (file.state == FileState::Complete)
        return stored(file);
    std::error_code error;
    if (file.state != FileState::Saved || !file.saved_ref ||
        !std::filesystem::is_regular_file(std::filesystem::symlink_status(*file.saved_ref, error)))
        return std::nullopt;
    return Source(file.id, file.size, *file.saved_ref);
}

Result<Bytes> Source::read(MessengerState& state, std::uint32_t block) const {
    if (!m_copy.empty()) {
        auto bytes = blocks::read_file_block(m_copy, block);
        return bytes ? Result<Bytes>(std::move(*bytes)) : std::unexpected(MessengerError::NotHere);
    }
    const auto start = block * blocks::block_size;
    if (start >= m_size)
        return Bytes();
    auto bytes = TRY(blocks::read_block(*state.store, m_file, block));
    if (!bytes || std::cmp_not_equal(bytes->size(), std::min(blocks::block_size, m_size - start)))
        return std::unexpected(MessengerError::NotHere);
    return std::move(*bytes);
}

awaitable<Result<>> read_all(std::shared_ptr<MessengerState> state, Source source,
                             std::function<Result<>(ByteView)> take) {
    for (std::uint32_t next = 0;;) {
        const auto more = co_await on(state->workers, [&] { return read_some(*state, source, next, take); });
        if (!more)
            co_return std::unexpected(more.error());
        if (!*more)
            co_return Result<>();
    }
}

awaitable<Result<std::string>> digest(std::shared_ptr<MessengerState> state, Source source) {
    Sha256 hash;
    const auto read = co_await read_all(std::move(state), std::move(source), [&](ByteView block) -> Result<> {
        hash.add(block);
        return {};
    });
    if (!read)
        co_return std::unexpected(read.error());
    co_return b64url(hash.finish());
}

awaitable<void> clear(std::shared_ptr<MessengerState> state, std::string file) {
    return remove(std::move(state), std::move(file), true);
}

void tidy(MessengerState& state) {
    if (!state.transfers.will_tidy.exchange(true))
        state.spawn(remove_unneeded(state.shared_from_this()));
}

} // namespace velmo::content
