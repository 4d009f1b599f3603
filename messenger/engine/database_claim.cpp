#include "messenger/engine/database_claim.h"

#include <condition_variable>
#include <mutex>
#include <set>
#include <utility>

namespace velmo {
namespace {

struct Claims {
    std::mutex lock;
    std::condition_variable freed;
    std::set<std::filesystem::path> databases;
};

/// Never destroyed, because a messenger may still be shutting down when the program ends.
Claims& claims() {
    static auto* claims = new Claims;
    return *claims;
}

} // namespace

std::optional<DatabaseClaim> DatabaseClaim::take(const std::filesystem::path& database,
                                                 std::chrono::milliseconds limit) {
    std::error_code ignored;
    auto path = std::filesystem::weakly_canonical(database, ignored);
    std::unique_lock lock(claims().lock);
    if (!claims().freed.wait_for(lock, limit, [&] { return !claims().databases.contains(path); }))
        return std::nullopt;
    claims().databases.insert(path);
    return DatabaseClaim(std::move(path));
}

DatabaseClaim::DatabaseClaim(DatabaseClaim&& other) noexcept
    : m_database(std::exchange(other.m_database, std::filesystem::path())) {}

DatabaseClaim::~DatabaseClaim() {
    if (m_database.empty())
        return;
    {
        std::lock_guard lock(claims().lock);
        claims().databases.erase(m_database);
    }
    claims().freed.notify_all();
}

} // namespace velmo
