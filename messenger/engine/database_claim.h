#pragma once
#include <chrono>
#include <filesystem>
#include <optional>

namespace velmo {

/// The right to use a database, held by one messenger of this program at a time. When an account is reopened,
/// its previous messenger may still be shutting down; two at once would send and receive everything twice.
class DatabaseClaim {
public:
    /// Waits until the database is free; returns nothing if it still isn't at the given time.
    static std::optional<DatabaseClaim> take(const std::filesystem::path& database,
                                             std::chrono::milliseconds limit);
    DatabaseClaim(DatabaseClaim&& other) noexcept;
    DatabaseClaim& operator=(DatabaseClaim&&) = delete;
    ~DatabaseClaim();

private:
    explicit DatabaseClaim(std::filesystem::path database) : m_database(std::move(database)) {}
    std::filesystem::path m_database; ///< empty after a move
};

} // namespace velmo
