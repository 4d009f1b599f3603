#include "app/start/instance.h"

#include "app/start/show_port.h"
#include "platform/tests/temporary_folder.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QTcpSocket>

#include <cerrno>
#include <fstream>
#include <gmock/gmock.h>

namespace velmo {

using testing::ElementsAre;

namespace {

/// A running velmo, as a later start sees it.
class RunningInstance : public testing::Test {
protected:
    RunningInstance() {
        QObject::connect(&m_port, &ShowPort::show_requested,
                         [this](const QByteArray& token) { m_requests.push_back(token.toStdString()); });
    }

    std::uint16_t port() {
        std::uint16_t number = 0;
        std::ifstream(folder() / "velmo.port") >> number;
        return number;
    }
    void wait_for_requests(std::size_t count) {
        const QDeadlineTimer deadline(60'000);
        while (m_requests.size() < count && !deadline.hasExpired())
            QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
    }
    const std::filesystem::path& folder() { return m_folder.path(); }
    const std::vector<std::string>& requests() { return m_requests; }

private:
    TemporaryFolder m_folder;
    Instance m_instance = Instance::acquire(m_folder.path()).value();
    ShowPort m_port{m_instance.take_show_port()};
    std::vector<std::string> m_requests; ///< the activation token of each request
};

} // namespace

TEST_F(RunningInstance, HasItsFolderForItself) {
    EXPECT_EQ(Instance::acquire(folder()).error().number, EWOULDBLOCK);
    EXPECT_TRUE(Instance::acquire(folder() / "another"));

    call_running_instance(folder(), "token");
    wait_for_requests(1);
    EXPECT_THAT(requests(), ElementsAre("token"));
}

TEST_F(RunningInstance, ListensOnlyToTheOneWordAndKeepsNobodyWaiting) {
    std::vector<std::unique_ptr<QTcpSocket>> callers;
    const std::string endless(100'000, 'x');
    for (const char* line : {"", endless.c_str(), "SHOW\n", "show me\n", " show \r\n", "show\ntoken\n"}) {
        auto& caller = callers.emplace_back(std::make_unique<QTcpSocket>());
        caller->connectToHost("127.0.0.1", port());
        ASSERT_TRUE(caller->waitForConnected());
        caller->write(line);
        caller->flush();
    }
    wait_for_requests(2);
    EXPECT_THAT(requests(), ElementsAre("", "token"));

    // A caller that sends nothing is disconnected.
    const QDeadlineTimer deadline(60'000);
    while (callers.front()->state() == QTcpSocket::ConnectedState && !deadline.hasExpired())
        QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
    EXPECT_EQ(callers.front()->state(), QTcpSocket::UnconnectedState);
    EXPECT_EQ(requests().size(), 2U);
}

TEST(Instance, CallingItSurvivesAnInvalidPortFile) {
    const TemporaryFolder folder;
    for (const char* content : {"", "word 1", "70000 1", "1 1"}) {
        std::ofstream(folder.path() / "velmo.port") << content;
        call_running_instance(folder.path(), "");
    }
}

} // namespace velmo
