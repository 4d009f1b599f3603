#include "platform/tests/desktop_session.h"
#include "selftest/checks.h"
#include "selftest/run.h"

#include <algorithm>
#include <gmock/gmock.h>

namespace velmo::selftest {

using testing::StartsWith;

namespace {

CheckResult check_key_wrapping() {
    const TemporaryFolder folder;
    CheckList checks;
    check_storage(folder.path(), checks);
    for (const auto& check : checks.all())
        if (check.name != "key wrapping")
            EXPECT_EQ(check.outcome, Outcome::Ok) << check.name << ": " << check.detail;
    return checks.all().front();
}

} // namespace

TEST(Storage, TellsWhoKeepsTheKeyAndWhenNobodyCan) {
    const TemporaryFolder data;
    ::setenv("XDG_DATA_HOME", data.path().c_str(), 1);
    TestKeyring keyring;
    auto check = check_key_wrapping();
    EXPECT_EQ(check.detail, "wrapped for this user, unwrapped, the same (no keyring: a file keeps the key)");
    EXPECT_TRUE(std::filesystem::exists(data.path() / "velmo-keys")); // accounts will depend on it

    keyring.start(TestKeyring::State::Unlocked);
    check = check_key_wrapping();
    EXPECT_EQ(check.detail, "wrapped for this user, unwrapped, the same (the keyring keeps the key)");

    keyring.start(TestKeyring::State::Locked);
    check = check_key_wrapping();
    EXPECT_EQ(check.outcome, Outcome::Fail);
    EXPECT_THAT(check.detail, StartsWith("kept: "));
}

TEST(Storage, GoesOnWithoutATemporaryFolder) {
    for (const auto* root : {"/dev/null", ""}) {
        const auto report = run(root, "ws://127.0.34.1:1/ws");
        std::vector<std::string> names;
        for (const auto& check : report.checks.all())
            names.push_back(check.name);
        const auto line = std::ranges::find(names, "temp folder");
        ASSERT_NE(line, names.end());
        EXPECT_EQ(*std::prev(line), "administrator");
        EXPECT_EQ(std::ranges::find(names, "key wrapping"), names.end());
        EXPECT_EQ(names.back(), "clock");
        EXPECT_EQ(report.checks.all()[4].outcome, Outcome::Fail);
        EXPECT_THAT(report.checks.all()[4].detail, StartsWith("can't make one: "));
    }
}

} // namespace velmo::selftest
