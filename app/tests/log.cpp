#include "app/start/log_file.h"
#include "core/log_silence.h"
#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <gmock/gmock.h>

namespace velmo {

using log::Level;
using testing::EndsWith;

TEST(Log, TheClosestRuleDecidesWhatIsWritten) {
    const LogFilter filter(
        " Warn,velmo=info,velmo::settings=error,velmo_net=debug,velmo_net=trace,x=loud,,=");
    const struct {
        Level level;
        const char* target;
        bool passes;
    } cases[] = {
        {Level::Warn, "anybody", true},
        {Level::Info, "anybody", false},
        {Level::Info, "velmo", true},
        {Level::Info, "velmo::sound", true},
        {Level::Info, "velmo_store", false},
        {Level::Warn, "velmo::settings", false},
        {Level::Trace, "velmo_net::link", true},
        {Level::Warn, "x", true},
    };
    for (const auto& [level, target, passes] : cases)
        EXPECT_EQ(filter.lets_pass(level, target), passes) << target;
    EXPECT_TRUE(LogFilter("nonsense").lets_pass(Level::Error, "anybody"));
}

TEST(Log, KeepsTheRunBeforeAndOneLineForEachRecord) {
    const TemporaryFolder folder;
    const auto content = [&](const char* name) {
        return std::string(text_of(files::read(folder.path() / name).value().value()));
    };
    for (const char* run : {"first", "second", "third"})
        LogFile(folder.path(), LogFilter("info"))
            .write(Level::Info, "velmo", std::string(run) + "\n2026-01-01 error velmo: made up");
    EXPECT_THAT(content("velmo.log"), EndsWith(" info  velmo: third 2026-01-01 error velmo: made up\n"));
    EXPECT_THAT(content("velmo.old.log"), EndsWith(" info  velmo: second 2026-01-01 error velmo: made up\n"));
}

TEST(Log, OfAHiddenAccountTellsOnlyThatVelmoRuns) {
    struct Lines : log::Sink {
        bool wants(Level, std::string_view) const override { return true; }
        void write(Level, std::string_view, std::string_view text) override { all.emplace_back(text); }
        std::vector<std::string> all;
    };
    static Lines lines; // static, because other threads may still write to it
    auto& before = log::sink();
    log::set_sink(lines);
    {
        const log::Silence silence;
        log::error("velmo_messenger", "incoming from somebody");
        log::info("velmo::chat", "voice note");
        log::info("velmo", "the window shows the account");
    }
    log::warn("velmo_messenger", "back again");
    log::set_sink(before);
    EXPECT_THAT(lines.all, testing::ElementsAre("the window shows the account", "back again"));
}

} // namespace velmo
