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

bool StoreError::disk_full() const {
    if (const auto* io = as<Io>())
        return io->number == ENOSPC || io->number == EDQUOT;
    const auto* sql = as<Sql>();
    return sql && sql->primary() == SQLITE_FULL;
}

bool StoreError::read_only() const {
    if (const auto* io = as<Io>())
        return io->number == EROFS || io->number == EACCES || io->number == EPERM;
    const auto* sql = as<Sql>();
    return sql && sql->primary() == SQLITE_READONLY;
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
