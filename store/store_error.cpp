#include "store/store_error.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <cerrno>

namespace velmo {
namespace {

template <typename... Cases> struct Match : Cases... {
    using Cases::operator()...;
};

} // namespace

int StoreError::system_error() const {
    if (const auto* io = as<Io>())
        return io->number;
    const auto* sql = as<Sql>();
    return sql ? sql->system : 0;
}

bool StoreError::disk_full() const {
    int number = system_error();
    return number == ENOSPC || number == EDQUOT || (is<Sql>() && as<Sql>()->primary() == SQLITE_FULL);
}

bool StoreError::read_only() const {
    int number = system_error();
    return number == EROFS || number == EACCES || number == EPERM ||
           (is<Sql>() && as<Sql>()->primary() == SQLITE_READONLY);
}

std::string StoreError::text() const {
    return std::visit(
        Match{
            [](const Sql& sql) { return fmt::format("database: {}", sql.message); },
            [](const Io& io) { return io.text(); },
            [](const Key& key) { return fmt::format("key: {}", key.text); },
            [](const WrongKey&) { return std::string("the database can't be opened with this key"); },
            [](const Locked&) { return std::string("locked with a PIN"); },
        },
        m_reason);
}

} // namespace velmo
