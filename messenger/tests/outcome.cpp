/*
 * Runs outcome_of over a table in which each row joins a server's reply to an attempt and names
 * the outcome expected. The replies and attempts are built once and reused, so rows with the same
 * refusal code show which property of the attempt changes the result.
 */
#include "messenger/running/outcome.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

Reply refused(const char* reason) {
    return std::unexpected(RequestError{.kind = RequestError::Kind::Server, .code = reason});
}

TEST(Outcome, DependsOnTheServersAnswer) {
    const Reply accepted = json::Object();
    const Reply silence = std::unexpected(RequestError{.kind = RequestError::Kind::TimedOut});
    const Attempt small{.size = 100, .most_stored = 6000, .is_online = true};
    const Attempt large{.size = 7000, .most_stored = 6000, .is_online = true};
    // One more than 40 * 1024 = 40,960. It differs from the attempt of 7000 only in size, yet ends
    // in Refused where that one is forwarded.
    const Attempt largest{.size = 40'961, .most_stored = 6000, .is_online = true};
    const Attempt unlimited{.size = 100, .is_online = true}; // The server hasn't said what it stores.
    // Relies on the default of is_online; that is the only difference from the large attempt, and
    // it turns Forward into Postpone.
    const Attempt offline{.size = 7000, .most_stored = 6000};
    // Equals the large attempt except for is_message, so the two rows for "too_big" show that a
    // message is postponed where other content is forwarded.
    const Attempt message{.size = 7000, .most_stored = 6000, .is_message = true, .is_online = true};
    const Attempt forwarded{.size = 7000, .most_stored = 6000, .is_online = true, .was_forwarded = true};

    const struct {
        const char* what;
        Reply reply;
        Attempt attempt;
        Outcome outcome;
    } cases[] = {
        {"accepted", accepted, small, Outcome::Sent},
        {"accepted when forwarded", accepted, forwarded, Outcome::Sent},
        {"no answer", silence, small, Outcome::Repeat},
        {"no answer when forwarded", silence, forwarded, Outcome::Repeat},
        {"the user sends too much", refused("rate"), small, Outcome::Repeat},
        {"the recipient is forwarded too much", refused("rate"), forwarded, Outcome::CrowdedOut},
        {"too much is stored for the recipient", refused("limit"), small, Outcome::Postpone},
        {"the same for a message", refused("limit"), message, Outcome::Postpone},
        {"the recipient has just left", refused("offline"), forwarded, Outcome::Postpone},
        {"too large, and the recipient is offline", refused("too_big"), offline, Outcome::Postpone},
        {"too large, and the recipient is online", refused("too_big"), large, Outcome::Forward},
        {"the same without a known limit", refused("too_big"), unlimited, Outcome::Forward},
        {"too large to be forwarded", refused("too_big"), largest, Outcome::Refused},
        {"refused when forwarded", refused("too_big"), forwarded, Outcome::Refused},
        {"a message that is too large", refused("too_big"), message, Outcome::Postpone},
        {"small, so the recipient has just come", refused("too_big"), small, Outcome::Postpone},
        {"no usable key", refused("no_key"), small, Outcome::Refused},
        {"a reason that isn't known", refused("blocked"), message, Outcome::Refused},
    };
    // EXPECT_EQ goes on after a failure, so one run reports all wrong rows. They share this source
    // line, and only the streamed text tells them apart.
    for (const auto& [what, reply, attempt, outcome] : cases)
        EXPECT_EQ(outcome_of(reply, attempt), outcome) << what;
}

} // namespace
} // namespace velmo
