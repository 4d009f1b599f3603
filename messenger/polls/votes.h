#pragma once
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <vector>

/// What people say about a poll. It may come before the poll itself. Everything runs in the caller's write
/// transaction and tells nobody.
namespace velmo {

struct Vote {
    std::string id; ///< the vote's own
    std::int64_t ts = 0;
    std::string poll; ///< its message
    std::string conversation;
    AccountId voter; ///< as rows have it: empty for the user
    std::vector<std::int64_t> choices;
    std::optional<SignedBytes> record;
};

struct PollEnd {
    std::string id; ///< its own
    std::int64_t ts = 0;
    std::string poll; ///< its message
    std::string conversation;
    AccountId author; ///< as rows have it: empty for the user
    std::optional<SignedBytes> record;
};

namespace polls {

/// The options of a stored poll; none when they can't be read.
std::vector<std::string> options_of(const PollRow& poll);
/// Choices as rows keep them, and back. What isn't a number is passed over.
std::string to_column(const std::vector<std::int64_t>& choices);
std::vector<std::int64_t> from_column(std::string_view choices);

/// Stores a vote if it is the newest of its voter's. False when nothing changed.
sqlite::Result<bool> vote(sqlite::Connection& db, const Vote& vote);
/// Closes a poll of that person's own, once. False when nothing changed.
sqlite::Result<bool> end(sqlite::Connection& db, const PollEnd& end);

} // namespace polls
} // namespace velmo
