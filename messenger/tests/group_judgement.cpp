#include "messenger/groups/judgement.h"
#include "messenger/groups/own_changes.h"

#include <gtest/gtest.h>

#include <gmock/gmock.h>

namespace velmo::groups {
namespace {

constexpr auto owner = "owner";
constexpr auto admin = "admin";
constexpr auto plain = "";

Member member(const AccountId& account, const std::string& role, std::int64_t added_at = 1) {
    return {.account = account,
            .ik = {},
            .name = {},
            .role = role.empty() ? std::nullopt : std::optional(role),
            .added_at = added_at};
}

/// Ada owns the group, Ben, Zoe and the user ("me") are admins, and Dan is a member. It was last changed at
/// 100.
const Roster everybody{member("me", admin), member("ada", owner), member("ben", admin), member("zoe", admin),
                       member("dan", plain)};

Roster without(const AccountId& account) {
    auto rest = everybody;
    std::erase_if(rest, [&](const Member& other) { return other.account == account; });
    return rest;
}
Roster with(const Member& member) {
    auto more = without(member.account);
    more.push_back(member);
    return more;
}

TEST(GroupJudgement, TellsWhatAChangeMeans) {
    using enum Verdict;
    struct Case {
        const char* what;
        AccountId author;
        std::int64_t ts;
        Roster members;
        Verdict verdict;
        bool removes_late = false;
        bool was_absent = false;
        std::optional<std::vector<AccountId>> ids = {}; ///< removed by this change
    };
    const AccountId own = "me";
    const auto evan = member("evan", plain);
    const auto back_since_50 = with(member("me", admin, 50));
    for (const auto& test : {
             Case{"a newer change by an admin", "ben", 101, everybody, Counts},
             Case{"by a member", "dan", 101, everybody, Refused},
             Case{"by somebody outside", "evan", 101, with(evan), Refused},
             Case{"an admin gives a role", "ben", 101, with(member("dan", admin)), Refused},
             Case{"the owner gives a role", "ada", 101, with(member("dan", admin)), Counts},
             Case{"an admin removes the owner", "ben", 101, without("ada"), Refused},
             Case{"the owner removes the user", "ada", 101, without("me"), Counts},
             Case{"the same change once more", "ben", 100, everybody, Repeated},
             Case{"another one at the same time",
                  "ben",
                  100,
                  without("dan"),
                  Repeated,
                  true,
                  false,
                  {{"dan"}}},
             Case{"an older change", "ben", 99, everybody, Overtaken, true},
             Case{"an older change by a member", "dan", 99, everybody, Refused, true},
             Case{"the user was removed and is back", "ada", 99, without("me"), Overtaken, true, true},
             Case{"the same, told in another way", "ada", 101, back_since_50, Counts, false, true},
         }) {
        auto change = Envelope::make(EnvelopeType::Conv);
        change.ts = test.ts;
        change.members = test.members;
        change.ids = test.ids;
        const auto judgement =
            judge({.own = own, .members = everybody, .roster_ts = 100, .joined_at = 1}, change, test.author);
        EXPECT_EQ(judgement.verdict, test.verdict) << test.what;
        EXPECT_EQ(judgement.removes_late, test.removes_late) << test.what;
        EXPECT_EQ(judgement.was_absent, test.was_absent) << test.what;
    }
}

/// An admin hadn't heard that Evan was removed. The owner knows what they do.
TEST(GroupJudgement, OnlyTheOwnerBringsBackWhoWasRemoved) {
    const AccountId own = "me";
    const Known group{.own = own, .members = everybody, .roster_ts = 100, .removed = {"evan"}};
    auto change = Envelope::make(EnvelopeType::Conv);
    change.ts = 101;
    change.members = with(member("evan", plain));
    EXPECT_EQ(find(judge(group, change, "ben").members, "evan"), nullptr);
    EXPECT_NE(find(judge(group, change, "ada").members, "evan"), nullptr);
}

/// The user has changed the group at 10 and at 20. Each state of the group is based on an earlier one.
TEST(OwnChanges, AreMissingWhenTheGroupsStateIsNotBasedOnThem) {
    using Bases = std::map<std::int64_t, std::int64_t>;
    struct Case {
        const char* what;
        Bases bases;
        std::int64_t ts;
        std::size_t missing;
    };
    for (const auto& [what, bases, ts, missing] : {
             Case{"the user's own state", {}, 20, 0},
             Case{"a change by somebody who knew both", {{30, 20}}, 30, 0},
             Case{"who knew neither", {{30, 5}}, 30, 2},
             Case{"who only knew the first", {{30, 10}}, 30, 1},
             Case{"two by somebody who knew neither", {{30, 25}, {25, 5}}, 30, 2},
             Case{"the first of them hasn't arrived", {{30, 25}}, 30, 0},
             Case{"nonsense", {{30, 30}}, 30, 0},
         }) {
        OwnChanges changes;
        changes.add("g:1", 10, {});
        changes.add("g:1", 20, {});
        changes.add_base("g:1", 20, 10);
        for (const auto& [time, since] : bases)
            changes.add_base("g:1", time, since);
        EXPECT_EQ(changes.take_missing("g:1", ts).size(), missing) << what;
        EXPECT_EQ(changes.take_missing("g:1", ts).size(), 0) << what;
    }
}

} // namespace
} // namespace velmo::groups
