#include "platform/desktop/file_chooser.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <gmock/gmock.h>

namespace velmo {

using testing::ElementsAre;

namespace {

constexpr auto service = "org.freedesktop.portal.Desktop";
constexpr auto path = "/org/freedesktop/portal/desktop";

} // namespace

TEST(FileChooser, OpensTheDesktopsOwnDialog) {
    FakeDesktop desktop;
    FileChooser chooser;
    std::vector<std::string> log;
    QObject::connect(&chooser, &FileChooser::chosen, [&](const QList<QUrl>& files) {
        for (const QUrl& file : files)
            log.push_back(file.toLocalFile().toStdString());
    });
    QObject::connect(&chooser, &FileChooser::missing, [&] { log.emplace_back("missing"); });
    const auto ask = [&](FileChooser::Kind kind, const QUrl& suggestion = {}) {
        log.clear();
        chooser.ask(kind, "Send", nullptr, suggestion);
        FakeDesktop::wait_until([&] { return !log.empty(); });
    };

    ask(FileChooser::Files);
    EXPECT_THAT(log, ElementsAre("missing"));

    FakeDialogs dialogs;
    desktop.offer(service, path, dialogs);
    dialogs.chosen = QStringList{"file:///home/ada/a%20%23%25.txt", "file:///b"};
    ask(FileChooser::Files);
    EXPECT_EQ(dialogs.asked, "open Send several");
    EXPECT_THAT(log, ElementsAre("/home/ada/a #%.txt", "/b"));

    dialogs.chosen = QStringList{"file:///home/ada"};
    ask(FileChooser::Folder);
    EXPECT_EQ(dialogs.asked, "open Send one folder");
    ask(FileChooser::NewFile, QUrl::fromLocalFile("/home/ada/Köln.txt"));
    EXPECT_EQ(dialogs.asked, "save Köln.txt in /home/ada");

    dialogs.outcome = 1; // the user gives up
    log.clear();
    chooser.ask(FileChooser::File, "Choose", nullptr);
    FakeDesktop::wait_until([&] { return dialogs.asked == "open Choose one"; });
    desktop.deliver();   // the answer is here, but only read after the next question
    dialogs.outcome = 2; // what draws the dialogs has ended
    ask(FileChooser::Files);
    EXPECT_THAT(log, ElementsAre("missing"));
}

} // namespace velmo
