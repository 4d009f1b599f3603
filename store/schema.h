#pragma once
#include "store/sqlite.h"

#include <span>

/// The tables of an account's database, and how databases of earlier versions get to them.
namespace velmo::schema {

/// The steps from an empty database to today's; the database counts those it has taken in its `user_version`.
/// A step that was ever released stays as it is: what changes is a new step at the end.
std::span<const char* const> migrations();

/// Takes the steps that the database hasn't taken yet, each whole or not at all. One from a later version of
/// velmo is left as it is.
sqlite::Result<void> migrate(sqlite::Connection& db);

} // namespace velmo::schema
