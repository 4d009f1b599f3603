#pragma once
#include "store/sqlite.h"

#include <span>

/// The tables of an account's database, and the migration of older databases.
namespace velmo::schema {

/// The steps from an empty database to the current one; a database stores the number of completed steps as
/// its `user_version`. Never change a released step: add a new one at the end.
std::span<const char* const> migrations();

/// Applies the steps that the database still lacks, each completely or not at all. A database from a later
/// version of velmo is left alone.
sqlite::Result<void> migrate(sqlite::Connection& db);

} // namespace velmo::schema
