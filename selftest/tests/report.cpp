#include "platform/tests/temporary_folder.h"
#include "selftest/own_thread.h"
#include "selftest/private_words.h"
#include "selftest/run.h"

#include <gmock/gmock.h>

namespace velmo::selftest {

TEST(Report, PutsEachCheckIntoItsColumns) {
    SelfTestReport report{.when = "2025-03-04 09:15 UTC", .engine = "0.1.0"};
    auto& checks = report.checks;
    checks.add("memory", Outcome::Ok, {}, "15.9 GB");
    checks.add("key wrapping", Outcome::Ok, 9.96, "the same");
    checks.add("PIN stretching", Outcome::Ok, 10.4, "200000 rounds");
    checks.add("default speaker", Outcome::Skip, {}, "none");
    checks.add("a name that is longer than its column", Outcome::Fail, 1234.5, "1920×1080");
    const auto text = text_of(report);
    EXPECT_THAT(text, testing::MatchesRegex(
                          "velmo 0\\.1\\.0\\.241 \\([a-z]+ build\\) for Linux [a-z0-9_]+\n(.|\n)*"));
    EXPECT_EQ(text.substr(text.find('\n') + 1),
              "velmo self-test, 2025-03-04 09:15 UTC (engine 0.1.0)\n"
              "3 OK, 1 FAIL, 1 SKIP\n"
              "OK    memory                                15.9 GB\n"
              "OK    key wrapping                 10.0 ms  the same\n"
              "OK    PIN stretching                 10 ms  200000 rounds\n"
              "SKIP  default speaker                       none\n"
              "FAIL  a name that is longer than its column   1234 ms  1920×1080\n");
}

TEST(Report, ContainsNoNamesPathsOrAddresses) {
    const std::vector<std::string> names{"/home/Ann Smith", "ann", "anns-pc"};
    const std::pair<const char*, const char*> cases[] = {
        {"can't write /home/Ann Smith/.cache/a: No space left", "can't write …/.cache/a: No space left"},
        {"unix:path=/run/user/1000/bus (refused)", "unix:path=… (refused)"},
        {"ann@anns-pc can't", "…@… can't"},
        {"annual plan, Input/output error", "annual plan, Input/output error"},
        {"wss://chat.example.org:8443/ws: 10.0.0.2, fe80::1:2 refused", "…: …, … refused"},
        {"at 12:30, version 4.14.0", "at 12:30, version 4.14.0"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(without_private_words(text, names), expected);
    CheckList checks;
    checks.add("disk", Outcome::Fail, {}, "can't open\r\n/home/ann/velmo\n");
    EXPECT_EQ(checks.all().front().detail, "can't open …"); // and on one line
}

TEST(OwnThread, GivesUpWhatHangsOrThrows) {
    const auto released = std::make_shared<std::promise<void>>();
    EXPECT_EQ(on_own_thread(0s,
                            [released]() -> Finding {
                                released->get_future().wait();
                                return "late";
                            }),
              std::unexpected(std::string("no answer in 0 s")));
    released->set_value();
    EXPECT_EQ(on_own_thread(60s, []() -> Finding { throw std::runtime_error("x"); }),
              std::unexpected(std::string("it broke")));
    CheckList checks;
    checks.time("a check", []() -> Finding { throw std::runtime_error("x"); });
    EXPECT_EQ(checks.all().front().detail, "it broke");
}

} // namespace velmo::selftest
