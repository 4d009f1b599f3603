#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <QDir>
#include <QProcess>

#include <csignal>
#include <gmock/gmock.h>

namespace velmo {

using testing::HasSubstr;

namespace {

/// Runs velmo itself, on an invisible screen and with its own data folder.
class Start : public testing::Test {
protected:
    /// Starts velmo with a script, so that it reports on standard output what it would otherwise do to its
    /// window.
    std::unique_ptr<QProcess> start() {
        auto process = std::make_unique<QProcess>();
        process->start(VELMO_PROGRAM, {"--data", folder(), "--do", "wait:60000"});
        EXPECT_TRUE(process->waitForStarted());
        return process;
    }
    QString folder() const { return QString::fromStdString(m_folder.path()); }
    std::string file(const char* name) {
        const auto content = files::read(m_folder.path() / name).value();
        return content ? std::string(text_of(*content)) : std::string();
    }
    /// Waits until the process has taken the folder and other processes can call it.
    void wait_until_it_runs(const QProcess& process) {
        const auto id = ' ' + std::to_string(process.processId());
        for (int tries = 0; tries < 1000 && !file("velmo.port").ends_with(id); ++tries)
            ::usleep(10'000);
        EXPECT_THAT(file("velmo.port"), testing::EndsWith(id));
    }

private:
    TemporaryFolder m_folder;
};

} // namespace

TEST_F(Start, ASecondOneCallsTheFirstAndLeavesItsFilesAlone) {
    const auto first = start();
    wait_until_it_runs(*first);

    const auto second = start();
    ASSERT_TRUE(second->waitForFinished());
    EXPECT_EQ(second->exitCode(), 0);
    EXPECT_THAT(second->readAllStandardError().toStdString(), HasSubstr("velmo is already running for /"));
    QByteArray said;
    while (!said.contains("{\"shown\":true}\n") && first->waitForReadyRead())
        said += first->readAllStandardOutput();
    EXPECT_TRUE(said.contains("{\"shown\":true}\n"));
    EXPECT_EQ(file("velmo.old.log"), "");
    first->kill();
    first->waitForFinished();

    // The folder is free again after the first process was killed.
    const auto next = start();
    wait_until_it_runs(*next);
    next->kill();
    next->waitForFinished();
}

TEST_F(Start, QuitsInOrderWhenTheSystemAsks) {
    for (const int signal : {SIGTERM, SIGHUP, SIGINT}) {
        QProcess process;
        process.start(VELMO_PROGRAM, {"--data", folder(), "--do", "mark:runs", "--do", "wait:60000"});
        QByteArray said;
        while (!said.contains("runs") && process.waitForReadyRead())
            said += process.readAllStandardOutput();
        ::kill(static_cast<pid_t>(process.processId()), signal);
        EXPECT_TRUE(process.waitForFinished());
        EXPECT_EQ(process.exitStatus(), QProcess::NormalExit) << signal;
        EXPECT_EQ(process.exitCode(), 0) << signal;
    }
}

/// Views cached by another build may contain numbers that mean something else now.
TEST_F(Start, IgnoresViewsCachedByAnotherBuild) {
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("XDG_CACHE_HOME", folder() + "/cache");
    const QDir kept(folder() + "/cache/velmo/qmlcache");
    kept.mkpath(".");
    const auto run_with = [&](const QString& view) {
        EXPECT_TRUE(QFile(kept.filePath(view)).open(QIODevice::WriteOnly));
        QProcess process;
        process.setProcessEnvironment(environment);
        process.start(VELMO_PROGRAM, {"--data", folder(), "--do", "quit"});
        EXPECT_TRUE(process.waitForFinished());
        return QFile::exists(kept.filePath(view));
    };
    EXPECT_FALSE(run_with("theirs.qmlc"));
    EXPECT_TRUE(run_with("ours.qmlc"));
}

TEST_F(Start, SaysThatThereIsNoScreen) {
    QProcess process;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("QT_QPA_PLATFORM", "xcb");
    environment.insert("DISPLAY", ":no-screen");
    process.setProcessEnvironment(environment);
    process.start(VELMO_PROGRAM, {"--data", folder()});
    ASSERT_TRUE(process.waitForFinished());
    EXPECT_EQ(process.exitCode(), 1);
    EXPECT_THAT(process.readAllStandardError().toStdString(), testing::StartsWith("velmo found no screen"));
}

} // namespace velmo
