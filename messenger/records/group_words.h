#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string_view>

/// Notes what the user recently said or did in groups, and when it was sent: people who joined in the
/// meantime may have missed it. See groups/newcomers.h. All functions run in the caller's write transaction.
namespace velmo::group_words {

/// Call this when something by the user is queued for a group.
sqlite::Result<void> mark_queued(sqlite::Connection& db, const Envelope& envelope);
/// Call this when the server has accepted a copy.
sqlite::Result<void> mark_sent(sqlite::Connection& db, const OutboxEntry& copy);
/// Forgets what was sent before that time. By then, the server has delivered all news about people who
/// joined.
sqlite::Result<void> forget_sent(sqlite::Connection& db, std::int64_t before);

/// The number of copies that wait until people who joined a group are online.
sqlite::Result<std::int64_t> count_waiting(sqlite::Connection& db, std::string_view group);
/// Somebody has been out of the group since that time. What the user has said there without knowing isn't
/// sent to them any more.
sqlite::Result<void> withhold(sqlite::Connection& db, std::string_view group, const AccountId& person,
                              std::int64_t since);

/// Discards these copies.
sqlite::Result<void> forget_waiting(sqlite::Connection& db, std::string_view group);

} // namespace velmo::group_words
