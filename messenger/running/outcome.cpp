#include "messenger/running/outcome.h"

#include <utility>

namespace velmo {
namespace {

/// What the server forwards to somebody who is online, regardless of what it would store for them.
constexpr std::size_t largest_forwarded = 40'960;

/// Whether the server would never store that much for anybody. If it rejects a smaller envelope, the
/// recipient has only just come or left.
bool is_large(const Attempt& attempt) {
    return !attempt.most_stored || std::cmp_greater(attempt.size, *attempt.most_stored);
}

} // namespace

Outcome outcome_of(const Reply& reply, const Attempt& attempt) {
    if (reply)
        return Outcome::Sent;
    const auto& reason = reply.error().code;
    if (reason.empty()) // no answer
        return Outcome::Repeat;
    if (reason == "rate")
        return attempt.was_forwarded ? Outcome::CrowdedOut : Outcome::Repeat;
    if (reason == "limit" || reason == "offline")
        return Outcome::Postpone;
    if (reason != "too_big" || attempt.was_forwarded)
        return Outcome::Refused;
    // A forwarded envelope is lost if its recipient leaves at that moment. So messages aren't forwarded: they
    // have failed, and the user decides what to do.
    if (attempt.is_message || !attempt.is_online || !is_large(attempt))
        return Outcome::Postpone;
    return attempt.size <= largest_forwarded ? Outcome::Forward : Outcome::Refused;
}

} // namespace velmo
