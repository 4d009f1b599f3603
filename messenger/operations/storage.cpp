#include "messenger/storage.h"

#include "messenger/engine/operate.h"

#include <algorithm>

namespace velmo {
namespace {

Result<> limit(MessengerState& state, const std::optional<std::uint64_t>& bytes) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        constexpr std::uint64_t most_pages = 4'294'967'294;
        std::uint64_t pages = most_pages;
        if (bytes) {
            const auto used = static_cast<std::uint64_t>(TRY(db.one<std::int64_t>("PRAGMA page_count")));
            const auto size = static_cast<std::uint64_t>(
                std::max<std::int64_t>(TRY(db.one<std::int64_t>("PRAGMA page_size")), 1));
            pages = std::min(most_pages, used + std::max<std::uint64_t>(*bytes / size, 1));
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
