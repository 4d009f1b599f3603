#include "app/tests/stage.h"
#include "platform/desktop/tests/fake_desktop.h"
#include "platform/tests/temporary_folder.h"

#include <QDir>
#include <QFile>
#include <gtest/gtest.h>

#include <optional>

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

/// A dialog in a folder that has "m" and "n", and another folder beside it.
struct Choice {
    explicit Choice(const QString& dialog)
        : picks_folder(dialog == "FolderChoice"), above(QString::fromStdString(folder.path().native())),
          place(above.filePath("place")),
          row(picks_folder ? "folderDialogDelegate%1" : "fileDialogDelegate%1") {
        above.mkdir("aside");
        above.mkdir("place");
        make("m");
        make("n");
        QDir::setCurrent(place.path()); // where the dialog begins
        stage.emplace(QString(R"(
            Item {
                id: place
                objectName: "place"
                property string picked
                width: 700
                height: 500
                %1 {
                    id: choice
                    %2
                    acceptLabel: "Send"
                    onPicked: files => place.picked += files[0]
                }
                Component.onCompleted: choice.ask("")
            })")
                          .arg(dialog, picks_folder ? "" : "kind: DesktopFileDialog.Files"));
        wait_for_row(1);
    }
    ~Choice() { QDir::setCurrent(before); }
    Choice(const Choice&) = delete;
    Choice& operator=(const Choice&) = delete;

    void make(const QString& name) const {
        ASSERT_TRUE(picks_folder ? place.mkdir(name) : QFile(place.filePath(name)).open(QFile::WriteOnly));
    }
    void wait_for_row(qsizetype number) {
        stage->wait_until([&] { return stage->shows(row.arg(number)); });
    }
    void press(const QString& text) {
        auto* button = find_button(*stage->window().contentItem(), text);
        ASSERT_TRUE(button) << text.toStdString();
        stage->hand().click(middle_of(*button));
    }
    std::string picked() {
        press("Send");
        return QUrl(stage->value("place", "picked").toString()).fileName().toStdString();
    }

    const QString before = QDir::currentPath();
    const bool picks_folder;
    const TemporaryFolder folder;
    const QDir above, place;
    const QString row;
    std::optional<Stage> stage;
};

} // namespace

TEST(FileChoice, PicksNoOtherFileWhenTheFolderChanges) {
    for (const char* dialog : {"FileChoice", "FolderChoice"}) {
        Choice quiet(dialog);
        quiet.stage->click(quiet.row.arg(1));
        EXPECT_EQ(quiet.picked(), "n") << dialog;

        Choice busy(dialog);
        busy.stage->click(busy.row.arg(1));
        // As when a download finishes while the dialog is open. Picking nothing is fine then.
        busy.make("a");
        busy.make("b");
        busy.wait_for_row(3);
        const auto picked = busy.picked();
        EXPECT_TRUE(picked.empty() || picked == "n") << dialog << " picked " << picked;
    }
}

TEST(FileChoice, PicksWhatIsSelectedInAFolderThatTheUserWentTo) {
    Choice choice("FolderChoice");
    choice.press(choice.above.dirName());
    const auto first = choice.row.arg(0);
    choice.stage->wait_until(
        [&] { return choice.stage->shows(first) && choice.stage->value(first, "fileName") == "aside"; });
    EXPECT_NE(choice.picked(), "");
}

/// GNOME answers the same whether its dialog failed or was closed by Escape.
TEST(FilePicker, DrawsADialogIfTheDesktopShowedNone) {
    FakeDesktop desktop;
    FakeDialogs dialogs;
    dialogs.outcome = 2;
    ASSERT_NO_FATAL_FAILURE(
        desktop.offer("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", dialogs));
    Stage stage("FilePicker { objectName: 'picker'; inWindow: false; acceptLabel: 'Send' }");
    const auto open = [&] {
        QMetaObject::invokeMethod(&stage.element("picker"), "open", Q_ARG(QVariant, ""));
    };
    const auto is_drawn = [&] { return find_button(*stage.window().contentItem(), "Send") != nullptr; };
    open();
    Q_EMIT stage.window().activeChanged(); // the desktop's dialog takes the keyboard
    stage.wait_until([&] { return !dialogs.asked.isEmpty(); });
    desktop.deliver();
    QCoreApplication::processEvents();
    EXPECT_FALSE(is_drawn());
    open();
    stage.wait_until(is_drawn);
}

} // namespace velmo
