#pragma once
#include <chrono>
#include <filesystem>
#include <optional>

namespace velmo {

/// The right to work on a database, which one messenger of this program has at a time. An earlier one may
/// still be ending when its account is opened again: two at once would send and receive everything twice.
class DatabaseClaim {
public:
    /// Waits until the database is free; none when it still isn't after that time.
    static std::optional<DatabaseClaim> take(const std::filesystem::path& database,
                                             std::chrono::milliseconds limit);
    DatabaseClaim(DatabaseClaim&& other) noexcept;
    DatabaseClaim& operator=(DatabaseClaim&&) = delete;
    ~DatabaseClaim();

private:
    explicit DatabaseClaim(std::filesystem::path database) : m_database(std::move(database)) {}
    std::filesystem::path m_database; ///< empty: given away
};

} // namespace velmo
