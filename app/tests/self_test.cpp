/*
 * Checks the self-test in two ways. The first tests hand a made-up summary to a SelfTest object
 * through finish() and look at its texts, its exit status and, in one of them, the window that
 * shows it. The others start the program as a process of its own in a temporary folder and judge
 * it by exit code, output and the files it leaves. The constructor of SelfTestRun waits for the
 * program to end, so its results can be read at once.
 */
#include "app/selftest/self_test.h"

#include "app/tests/stage.h"
#include "app/ui/theme.h"
#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QProcess>

#include <fstream>
#include <gmock/gmock.h>
#include <set>

namespace velmo {

using testing::HasSubstr;

namespace {

// Makes 24 passed checks, 1 skipped and the given number of failed ones. With 2 failures the total
// is 25 + 2 = 27, and the skipped check counts in the total but not as a failure.
selftest::SelfTestSummary summary_with(std::size_t failures) {
    selftest::SelfTestReport report{.when = "2025-03-04 09:15 UTC", .engine = "0.1.0"};
    // i % 5 is 0 for 0, 5, 10, 15 and 20, so five rows get the long detail and the report can be
    // scrolled sideways.
    for (int i = 0; i < 24; ++i)
        report.checks.add("check " + std::to_string(i), selftest::Outcome::Ok, 9.96 * i,
                          i % 5 ? "there"
                                : "a detail that is longer than the window is wide, and goes on and on, "
                                  "as those of cameras with many formats do");
    report.checks.add("default speaker", selftest::Outcome::Skip, {}, "none");
    // Failures come last, below the edge of the window, so the window has to scroll to show them.
    for (std::size_t i = 0; i < failures; ++i)
        report.checks.add("TURN (TCP 3478)", selftest::Outcome::Fail, 5000, "no answer in 5 s");
    return {selftest::text_of(report), std::filesystem::path("/velmo/velmo-selftest.txt"), failures,
            25 + failures};
}

/// Runs velmo itself with the self-test, on an invisible screen.
struct SelfTestRun {
    // Does the whole run: it starts the program and blocks until it ends.
    explicit SelfTestRun(const std::filesystem::path& folder, const QStringList& steps) {
        // The server's address is a loopback one, so connecting to it never leaves the machine.
        QStringList arguments{"--selftest", "--data", QString::fromStdString(folder), "--server",
                              "ws://127.0.33.1:1/ws"};
        for (const auto& step : steps)
            arguments << "--do" << step;
        auto environment = QProcessEnvironment::systemEnvironment();
        // Points the program's data directory into the test's folder and away from that of the
        // user who runs the tests. This is where the entry "home" in the folder comes from.
        environment.insert("XDG_DATA_HOME", QString::fromStdString(folder / "home"));
        process.setProcessEnvironment(environment);
        process.start(VELMO_PROGRAM, arguments);
        // After 100 s this records a failure and goes on, and the texts below then hold what was
        // printed so far.
        EXPECT_TRUE(process.waitForFinished(100'000));
        output = process.readAllStandardOutput().toStdString();
        errors = process.readAllStandardError().toStdString();
    }

    // Kept as a member so that the tests can ask for the exit code afterwards.
    QProcess process;
    std::string output, errors;
};

} // namespace

TEST(SelfTest, ShowsHowItStandsAndWhatItFound) {
    SelfTest test;
    int closed = 0;
    QObject::connect(&test, &SelfTest::closed, [&] { ++closed; });
    // The window works on the test object by pointer. The object is declared first, so it outlives
    // the stage.
    Stage stage = Stage::of_window("SelfTestWindow", {{"test", QVariant::fromValue(&test)}});
    EXPECT_TRUE(test.status().startsWith("Running checks… "));
    EXPECT_EQ(test.report().size(), 1);
    EXPECT_EQ(test.exit_status(), SelfTest::NotFinished);
    // There is nothing to copy or open until finish() delivers the report.
    EXPECT_FALSE(stage.value("selftest-copy", "enabled").toBool());
    EXPECT_FALSE(stage.value("selftest-file", "enabled").toBool());
    stage.expect_accessible();
    stage.picture("selftest-running");

    test.finish(summary_with(2));
    EXPECT_EQ(stage.value("selftest-status", "text"), "2 of 27 checks failed.");
    // The note gives the file's name without its path.
    EXPECT_EQ(stage.value("selftest-saved", "text"), "Saved as velmo-selftest.txt in velmo's folder.");
    EXPECT_EQ(test.exit_status(), SelfTest::SomethingFailed);
    stage.wait_until([&] {
        return stage.value("selftest-lines", "contentY").toReal() > 0;
    }); // scrolls to the failed checks
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.window().resize(760, 560);
        stage.picture(dark ? "selftest-dark" : "selftest-light");
        // The smaller size is checked for accessibility in both themes, where texts and buttons
        // have the least room.
        stage.window().resize(520, 380);
        stage.expect_accessible();
        stage.picture(dark ? "selftest-small-dark" : "selftest-small-light");
    }
    // The theme isn't made anew for each test, so it is set back for those that follow.
    theme().set_dark(false);

    // By keyboard alone: from Close round to the report and the buttons.
    EXPECT_EQ(stage.focus(), "selftest-close");
    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "selftest-lines");
    // End goes to the bottom and Right goes sideways, which works because of the long details in
    // the report.
    stage.hand().press_key(Qt::Key_End);
    stage.hand().press_key(Qt::Key_Right);
    EXPECT_GT(stage.value("selftest-lines", "contentY").toReal(), 0);
    EXPECT_GT(stage.value("selftest-lines", "contentX").toReal(), 0);
    stage.hand().press_key(Qt::Key_Tab);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("selftest-copy", "text"), "Copied");
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), test.summary()->text);
    // The label goes back to "Copy" by itself after a while.
    stage.wait_until([&] { return stage.value("selftest-copy", "text") == "Copy"; });
    // Closing just emits the signal. Nobody here acts on it, so the window stays and Escape can be
    // tried as well, which brings the count to 2.
    stage.click("selftest-close");
    EXPECT_EQ(closed, 1);
    stage.hand().press_key(Qt::Key_Escape);
    EXPECT_EQ(closed, 2);
}

TEST(SelfTest, SaysWhyThereIsNoFile) {
    SelfTest test;
    auto summary = summary_with(0);
    // Puts an error in place of the path. A report that can't be saved isn't a failed check, so
    // the status stays AllWell while the note gives the reason.
    summary.written = std::unexpected("can't write velmo-selftest.txt: No space left on device");
    test.finish(std::move(summary));
    EXPECT_EQ(test.status(), "All 25 checks done, none failed.");
    EXPECT_EQ(test.exit_status(), SelfTest::AllWell);
    EXPECT_FALSE(test.is_saved());
    EXPECT_EQ(test.saving_note(),
              "Couldn't save it: can't write velmo-selftest.txt: No space left on device");
}

TEST(SelfTest, PrintsItsReportAndChangesNothingElseInTheFolder) {
    const TemporaryFolder folder;
    // Stands in for a velmo that has this folder open. The self-test must run in spite of the lock
    // file.
    for (const auto* file : {"velmo.lock", "velmo.log", "velmo.db"})
        std::ofstream(folder.path() / file) << "of an open velmo";
    // "snapshot" is refused on the error stream, yet the steps after it still run. "wait-done"
    // holds back "quit" until the report is there.
    const SelfTestRun run(folder.path(), {"snapshot", "wait-done", "quit"});
    EXPECT_EQ(run.process.exitCode(), 1);
    EXPECT_THAT(run.errors, HasSubstr("step snapshot: not a self-test step\n"));

    const auto report = files::read(folder.path() / "velmo-selftest.txt").value().value();
    EXPECT_TRUE(run.output.starts_with(text_of(report)));
    // The output after the report must match as a whole, so nothing may follow the JSON line. The
    // counts depend on the machine, so they are matched as digits.
    EXPECT_THAT(run.output.substr(report.size()),
                testing::MatchesRegex(
                    "\\{\"selftest\":\\{\"checks\":[0-9]+,\"failures\":[0-9]+,\"written\":true\\}\\}\n"));
    EXPECT_THAT(run.output, testing::Not(HasSubstr(folder.path().native())));

    // Directory entries come in no fixed order; the set sorts them for the comparison below, which
    // goes by position.
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        names.insert(entry.path().filename());
    EXPECT_THAT(names,
                testing::ElementsAre("home", "velmo-selftest.txt", "velmo.db", "velmo.lock", "velmo.log"));
    EXPECT_EQ(text_of(files::read(folder.path() / "velmo.log").value().value()), "of an open velmo");
}

TEST(SelfTest, EndsAtOnceWhenItIsClosedEarly) {
    const TemporaryFolder folder;
    // Without "wait-done" the program quits before the checks are through. It then prints no
    // report and ends with code 2.
    const SelfTestRun run(folder.path(), {"quit"});
    EXPECT_EQ(run.process.exitCode(), 2);
    EXPECT_EQ(run.output, "");
}

} // namespace velmo
