#include "messenger/storage_limit.h"

#include "messenger/engine/operate.h"

#include <algorithm>
#include <charconv>

namespace velmo {
namespace {

Result<> limit(MessengerState& state, const std::optional<std::uint64_t>& bytes) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        constexpr std::uint64_t most_pages = 4'294'967'294;
        std::uint64_t pages = most_pages;
        if (bytes) {
            const auto used = static_cast<std::uint64_t>(TRY(db.one<std::int64_t>("PRAGMA page_count")));
            // In an encrypted database, this is returned as text.
            const auto written = TRY(db.one<std::string>("PRAGMA page_size"));
            std::uint64_t size = 0;
            std::from_chars(written.data(), written.data() + written.size(), size);
            pages = std::min(most_pages, used + std::max<std::uint64_t>(*bytes / std::max(size, 1UL), 1));
        }
        TRY(db.execute("PRAGMA max_page_count = " + std::to_string(pages)));
        return {};
    });
}

} // namespace

Operation<> operations::limit_storage(Messenger& messenger, std::optional<std::uint64_t> bytes) {
    return in_turn(messenger.state(), limit, bytes);
}

} // namespace velmo
