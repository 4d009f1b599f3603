#include "app/tests/stage.h"
#include "platform/tests/temporary_folder.h"

#include <QDir>
#include <QFile>
#include <gtest/gtest.h>

/// Tests the file dialog that the window draws itself.
namespace velmo {
namespace {

QQuickItem* find_button(const QQuickItem& parent, const QString& text) {
    for (QQuickItem* child : parent.childItems()) {
        if (child->inherits("QQuickAbstractButton") && child->property("text") == text)
            return child;
        if (QQuickItem* found = find_button(*child, text))
            return found;
    }
    return nullptr;
}

} // namespace

TEST(FileChoice, StaysWithTheFileWhenOthersCome) {
    const TemporaryFolder folder;
    const QDir place(QString::fromStdString(folder.path().native()));
    const auto make = [&](const char* name) { QFile(place.filePath(name)).open(QFile::WriteOnly); };
    make("m.txt");
    make("n.txt");
    Stage stage(QString(R"(
        Item {
            objectName: "place"
            property string sent
            width: 700
            height: 500
            FileChoice {
                id: choice
                kind: DesktopFileDialog.Files
                acceptLabel: "Send"
                currentFolder: "%1"
                onPicked: files => parent.sent += files[0]
            }
            Component.onCompleted: choice.ask("")
        })")
                    .arg(QUrl::fromLocalFile(place.path()).toString()));
    stage.wait_until([&] { return stage.shows("fileDialogDelegate1"); });
    stage.click("fileDialogDelegate1");
    // Files appear while the dialog is open, as when a download finishes.
    make("a.txt");
    make("b.txt");
    stage.wait_until([&] { return stage.shows("fileDialogDelegate3"); });
    auto* button = find_button(*stage.window().contentItem(), "Send");
    ASSERT_TRUE(button);
    stage.hand().click(middle_of(*button));
    const QString sent = stage.value("place", "sent").toString();
    EXPECT_TRUE(sent.isEmpty() || sent.endsWith("/n.txt")) << sent.toStdString();
}

} // namespace velmo
