#pragma once
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <vector>

/// Votes and the closing of polls, which may arrive before the poll itself. All functions run in the caller's
/// write transaction and tell nobody.
namespace velmo {

struct Vote {
    std::string id; ///< the id of the vote itself
    std::int64_t ts = 0;
    std::string poll; ///< the id of the poll's message
    std::string conversation;
    AccountId voter; ///< as stored in rows: empty for the user
    std::vector<std::int64_t> choices;
    std::optional<SignedBytes> record;
};

struct PollEnd {
    std::string id; ///< the id of this message
    std::int64_t ts = 0;
    std::string poll; ///< the id of the poll's message
    std::string conversation;
    AccountId author; ///< as stored in rows: empty for the user
    std::optional<SignedBytes> record;
};

namespace polls {

/// The options of a stored poll; empty if they can't be read.
std::vector<std::string> options_of(const PollRow& poll);
/// Convert choices to their stored form and back. Anything that isn't a number is ignored.
std::string to_column(const std::vector<std::int64_t>& choices);
std::vector<std::int64_t> from_column(std::string_view choices);

/// Stores a vote if it is the newest of its voter. Returns false if nothing changed.
sqlite::Result<bool> vote(sqlite::Connection& db, const Vote& vote);
/// Closes a poll that belongs to this person, once. Returns false if nothing changed.
sqlite::Result<bool> end(sqlite::Connection& db, const PollEnd& end);

} // namespace polls
} // namespace velmo
