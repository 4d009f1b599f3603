#include "platform/desktop/fingerprint.h"

#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

namespace velmo {

using Outcome = FingerprintCheck::Outcome;

namespace {

/// A check that remembers its result.
struct Asked {
    Asked() {
        QObject::connect(check.get(), &FingerprintCheck::finished, check.get(),
                         [this](Outcome given) { outcome = given; });
        check->begin();
    }
    std::unique_ptr<FingerprintCheck> check = std::make_unique<FingerprintCheck>();
    std::optional<Outcome> outcome;
};

} // namespace

TEST(Fingerprint, IsConfirmedAndTheReaderGivenBack) {
    FakeDesktop desktop;
    FakeFingerprints reader(desktop);
    const Asked asked;
    FakeDesktop::wait_until([&] { return reader.log == "claim start-any "; });
    reader.scan("verify-swipe-too-short", false);
    reader.scan("verify-match");
    FakeDesktop::wait_until([&] { return asked.outcome == Outcome::Confirmed; });
    FakeDesktop::wait_until([&] { return reader.log == "claim start-any stop release "; });
}

TEST(Fingerprint, FailsAfterThreeTries) {
    FakeDesktop desktop;
    FakeFingerprints reader(desktop);
    const Asked asked;
    std::string log = "claim start-any ";
    for (int tries = 0; tries < 3; ++tries) {
        FakeDesktop::wait_until([&] { return reader.log == log; });
        EXPECT_FALSE(asked.outcome);
        reader.scan("verify-no-match");
        log += "stop start-any ";
    }
    FakeDesktop::wait_until([&] { return asked.outcome == Outcome::NotConfirmed; });
}

TEST(Fingerprint, GivesTheReaderBackWhenNobodyAsksAnyMore) {
    FakeDesktop desktop;
    FakeFingerprints reader(desktop);
    Asked asked;
    reader.before_lending = [&] { asked.check.reset(); };
    FakeDesktop::wait_until([&] { return reader.log == "claim release "; });
}

TEST(Fingerprint, SaysWhyItCantAsk) {
    FakeDesktop desktop;
    const auto outcome = [] {
        const Asked asked;
        FakeDesktop::wait_until([&] { return asked.outcome.has_value(); });
        return asked.outcome;
    };
    const auto is_found = [] {
        std::optional<bool> found;
        QObject owner;
        find_fingerprint(&owner, [&](bool there) { found = there; });
        FakeDesktop::wait_until([&] { return found.has_value(); });
        return found;
    };
    EXPECT_EQ(outcome(), Outcome::NotSetUp) << "without a service";
    EXPECT_EQ(is_found(), false);

    FakeFingerprints reader(desktop);
    EXPECT_EQ(is_found(), true);
    reader.lent = true;
    EXPECT_EQ(outcome(), Outcome::Busy);
    reader.fingers.clear();
    EXPECT_EQ(outcome(), Outcome::NotSetUp);
    EXPECT_EQ(is_found(), false);
}

} // namespace velmo
