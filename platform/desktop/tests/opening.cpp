#include "platform/desktop/opening.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <QUrl>
#include <gtest/gtest.h>

namespace velmo {

TEST(Opening, TakesOnlyWebAndMailAddresses) {
    const FakePrograms programs;
    EXPECT_TRUE(open_link(QUrl("https://velmo.example/a")));
    EXPECT_TRUE(open_link(QUrl("mailto:ann@velmo.example")));
    EXPECT_FALSE(open_link(QUrl("file:///usr/bin/program")));
    EXPECT_FALSE(open_link(QUrl("smb://host/program")));
    EXPECT_EQ(programs.opened, QStringList({"https://velmo.example/a", "mailto:ann@velmo.example"}));
}

TEST(Opening, ShowsTheNearestFolderThatExists) {
    FakeDesktop desktop;
    const FakePrograms programs;
    const TemporaryFolder folder;
    const auto url = "file://" + QString::fromStdString(folder.path().native());

    show_in_folder(folder.path() / "gone" / "velmo");
    FakeDesktop::wait_until([&] { return !programs.opened.empty(); });
    const auto around = "file://" + QString::fromStdString(folder.path().parent_path().native());
    EXPECT_EQ(programs.opened, QStringList(around)) << "without a file manager that can select";

    FakeFileManager manager;
    desktop.offer("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1", manager);
    show_in_folder(folder.path());
    FakeDesktop::wait_until([&] { return !manager.shown.empty(); });
    EXPECT_EQ(manager.shown, QStringList(url));
}

} // namespace velmo
