#include "app/chat/chat_history.h"
#include "app/chat/selection.h"
#include "app/content/full_picture.h"
#include "app/home/home.h"
#include "app/tests/conversation.h"
#include "app/tests/sample_files.h"
#include "app/ui/theme.h"
#include "messenger/engine/state.h"
#include "messenger/files.h"
#include "platform/desktop/tests/fake_desktop.h"
#include "store/blocks.h"

#include <QClipboard>
#include <QGuiApplication>

#include <gmock/gmock.h>

/// Tests files and pictures in the chat, in every state they can have.
namespace velmo {
namespace {

using testing::IsEmpty;

struct AttachmentTest : testing::Test, Conversation {
    /// Adds a message with a file to Ada's chat, as if the messenger had stored it. Returns the file's id.
    QString add(const std::string& name, FileState state, bool mine = false, const Bytes& content = {}) {
        const auto id = "m" + std::to_string(++m_count);
        auto file = sample_file(id, name, state);
        file.progress = 0.25;
        if (!content.empty())
            file.size = std::ssize(content);
        const MessageRow message{.id = id,
                                 .conv = chat(),
                                 .author = mine ? "" : ben().account(),
                                 .ts = 1'700'000'000'000 + m_count,
                                 .type = MessageKind::File,
                                 .file_id = file.id,
                                 .status = mine ? MessageStatus::Sent : MessageStatus::Seen};
        change([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(message.insert(db));
            TRY(file.insert(db));
            return blocks::insert(db, file.id, content);
        });
        ada().state().emit(events::MessagesChanged{chat()});
        stage().wait_until([&] { return view().messages()->row_of(id).has_value(); });
        return QString::fromStdString(file.id);
    }
    void set_state(const QString& file, FileState state) {
        const auto id = file.toStdString();
        change([&](sqlite::Connection& db) {
            return db.run("UPDATE file SET state = ? WHERE id = ?", word_of(state), id);
        });
        ada().state().emit(events::FileDone{.conversation = chat(), .file = id});
        stage().picture();
    }
    /// Ben sends a file, which Ada's messenger saves in her folder. Returns the file's id.
    QString receive(const std::string& name, const Bytes& content) {
        const auto message =
            operations::send_file(ben(), chat(), {.content = content, .name = name}).wait().value();
        const auto file = [&] {
            const auto row = view().messages()->row_of(message);
            return row ? view().messages()->items()[*row].message->file : std::nullopt;
        };
        stage().wait_until([&] { return file() && file()->state == FileState::Saved; });
        stage().picture(); // puts the new row in its place
        return QString::fromStdString(file()->id);
    }
    static Bytes bytes(std::string_view text) { return {text.begin(), text.end()}; }
    FullPicture& full_picture() { return static_cast<FullPicture&>(stage().element("lightbox-picture")); }
    void change(auto body) { EXPECT_TRUE(ada().state().store->write(body)); }

    int m_count = 0;
};

} // namespace

TEST_F(AttachmentTest, ArePicturedAndAccessible) {
    using enum FileState;
    stage().window().resize(1100, 1050);
    add("notes.pdf", Saved);
    add("a very long name that doesn't fit on one line at all, whatever you try.tar.gz", Remote);
    add("<b>film</b>.mp4", Transferring);
    add("שיר.mp3", Failed);
    const auto photo = add("a.jpg", Complete, false, sample_photo({800, 600}));
    add("b.jpg", Remote);
    add("c.gif", Uploading, true);
    const auto shown = [&] {
        return stage().shows("pic-" + photo) && stage().value("pic-" + photo, "loaded").toBool();
    };
    stage().wait_until(shown);
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage().picture(dark ? "files-dark" : "files-light");
    }
    theme().set_dark(false);
    stage().expect_accessible();
}

/// Rows have their final height before the file arrives, so that nothing moves when it does.
TEST_F(AttachmentTest, HaveTheSameHeightInEveryState) {
    for (const char* name : {"notes.pdf", "photo.jpg"}) {
        const auto file = add(name, FileState::Remote);
        const auto height = [&] { return row("m" + std::to_string(m_count)).height(); };
        const qreal before = height();
        for (const auto state :
             {FileState::Transferring, FileState::Failed, FileState::Complete, FileState::Saved}) {
            set_state(file, state);
            EXPECT_EQ(height(), before) << name << ' ' << word_of(state);
        }
    }
}

TEST_F(AttachmentTest, AskBeforeAProgramIsOpened) {
    const FakePrograms programs;
    const auto program = receive("holiday\u202Egpj.exe", bytes("MZ"));
    stage().click("open-" + program);
    stage().wait_until([&] { return stage().shows("dialog-title"); });
    EXPECT_EQ(stage().value("dialog-title", "text"), "Open “holidaygpj.exe”?");
    stage().picture("open-program");
    hand().press_key(Qt::Key_Escape);
    stage().wait_until([&] { return !stage().shows("dialog-title"); });
    EXPECT_THAT(programs.opened, IsEmpty());
    stage().click("open-" + program);
    stage().wait_until([&] { return stage().shows("dialog-title"); });
    stage().click("dialog-confirm");
    stage().wait_until([&] { return programs.opened.size() == 1; });

    stage().click("open-" + receive("notes.txt", bytes("Hello")));
    stage().wait_until([&] { return programs.opened.size() == 2; });
    EXPECT_TRUE(programs.opened.back().endsWith("/Ben/notes.txt")) << qUtf8Printable(programs.opened.back());
}

/// Saving also works if nothing has ever been downloaded and the folder doesn't exist yet.
TEST_F(AttachmentTest, AreSavedWhereAFolderIs) {
    const auto folder = server_folder() / "Downloads";
    operations::use_downloads_folder(ada(), folder);
    stage().click("saveas-" + add("notes.txt", FileState::Complete, true, bytes("Hello")));
    stage().wait_until([&] { return std::filesystem::is_directory(folder); });
}

TEST_F(AttachmentTest, PicturesMakeRoomForTheNotesPanel) {
    const auto photo = "pic-" + add("a.jpg", FileState::Complete, false, sample_photo({800, 600}));
    stage().window().resize(720, 460);
    stage().click("chat-notes");
    const auto right_of = [&](const QString& name) {
        const auto& item = stage().element(name);
        return item.mapRectToScene(item.boundingRect()).right();
    };
    stage().wait_until([&] { return stage().shows(photo) && right_of(photo) < right_of("messages"); });

    stage().click("note-editor");
    stage().click(photo);
    stage().wait_until([&] { return stage().shows("lightbox-picture"); });
    hand().press_key(Qt::Key_Escape);
    EXPECT_EQ(stage().focus(), "note-editor");
}

TEST_F(AttachmentTest, FillTheWindowWithAPicture) {
    const auto photo = receive("photo.jpg", sample_photo({1600, 1200}));
    const auto open = [&] {
        stage().click("pic-" + photo);
        stage().wait_until([&] { return stage().shows("lightbox-picture") && full_picture().is_loaded(); });
    };
    open();
    stage().picture("lightbox");
    stage().expect_accessible();
    FullPicture& picture = full_picture();
    const QRectF whole = picture.place();
    EXPECT_EQ(whole.width(), 4 * whole.height() / 3);
    EXPECT_LE(whole.width(), picture.width() - 48);
    EXPECT_LE(whole.height(), picture.height() - 140);

    // The picture can be enlarged by key, wheel and double click. Dragging then moves it, and zooming out
    // centres it again.
    hand().press_key(Qt::Key_Plus, {}, "+");
    EXPECT_EQ(picture.zoom(), 1.25);
    hand().drag({400, 300}, {430, 280});
    EXPECT_EQ(picture.place().center(), whole.center() + QPointF(30, -20));
    for (int i = 0; i < 20; ++i)
        hand().press_key(Qt::Key_Plus, {}, "+");
    EXPECT_EQ(picture.zoom(), 8);
    hand().press_key(Qt::Key_0, {}, "0");
    EXPECT_EQ(picture.place(), whole);
    hand().press_key(Qt::Key_0, Qt::ControlModifier);
    EXPECT_NEAR(picture.place().width(), 1600, 0.01);
    hand().press_key(Qt::Key_9, {}, "9");
    hand().turn_wheel({400, 300}, 120);
    EXPECT_NEAR(picture.zoom(), 1.192, 0.001);
    hand().press_key(Qt::Key_9, {}, "9");

    // A single click closes the picture.
    hand().click({400, 300});
    stage().wait_until([&] { return !stage().shows("lightbox"); });
    EXPECT_EQ(stage().focus(), "composer");

    open();
    stage().click("lb-copy");
    stage().wait_until([&] { return stage().shows("lb-notice"); });
    EXPECT_EQ(QGuiApplication::clipboard()->image().size(), QSize(1600, 1200));
    hand().press_key(Qt::Key_Escape);
    EXPECT_FALSE(stage().shows("lightbox"));
}

TEST_F(AttachmentTest, TellWhoHasThem) {
    operations::send_file(ada(), chat(), {.content = Bytes(3000, 'a'), .name = "notes.txt"}).wait().value();
    stage().wait_until([&] { return list().last_visible() == 0; });
    const auto holder = "holder-" + view().messages()->items()[0].file().value<ChatFile>().id() + "-0";
    stage().wait_until([&] { return stage().shows(holder) && stage().value(holder, "text") == "Has it"; });
}

TEST_F(AttachmentTest, AreLostWhenVelmoEndsBeforeTheyAreReadIn) {
    const auto file = add("film.mp4", FileState::Failed, true);
    change([](sqlite::Connection& db) {
        return db.run("UPDATE message SET status = 'failed', error = 'interrupted'");
    });
    ada().state().emit(events::MessagesChanged{chat()});
    const auto item = [&] { return view().messages()->items().back(); };
    stage().wait_until([&] { return item().has_failed(); });
    stage().picture("file-lost");
    EXPECT_FALSE(stage().shows("retry-" + item().id())) << "nobody has it any more";
    EXPECT_FALSE(stage().shows("holder-" + file + "-0"));
    EXPECT_EQ(view().failureText(item().error()), "velmo was closed before the file had been read.");
}

TEST_F(AttachmentTest, CanBeForwardedAsSoonAsTheyAreHere) {
    const auto photo = add("photo.jpg", FileState::Transferring);
    view().selection()->start(view().messages()->items().back());
    EXPECT_FALSE(stage().element("sel-forward").isEnabled());
    set_state(photo, FileState::Complete);
    EXPECT_TRUE(stage().element("sel-forward").isEnabled());
}

TEST_F(AttachmentTest, AreForwarded) {
    const auto photo = receive("photo.jpg", sample_photo({800, 600}));
    hear("And this");
    stage().click("pic-" + photo, Qt::RightButton);
    stage().click("menu-select");
    hand().click(middle_of(row(view().messages()->items().back().message->id)));
    stage().click("sel-forward");
    stage().wait_until([&] { return stage().shows("forward-page"); });
    EXPECT_EQ(stage().focus(), "fw-comment");
    EXPECT_FALSE(stage().element("fw-send").isEnabled());
    hand().type("Look");
    stage().click("fw-" + QString::fromStdString(chat()));
    EXPECT_EQ(stage().value("fw-send", "text"), "Send to Ben");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage().picture(dark ? "forward-dark" : "forward-light");
    }
    theme().set_dark(false);
    stage().expect_accessible();
    stage().click("fw-send");
    stage().wait_until([&] { return view().notice() == "Forwarded to Ben"; });
    EXPECT_FALSE(view().selection()->is_active());
    stage().wait_until([&] { return views::message_page(ben(), chat(), 9).value().size() == 5; });

    // A message that can't be forwarded isn't reported as forwarded.
    view().home().openPage(Home::Forward, "unknown");
    stage().click("fw-" + QString::fromStdString(chat()));
    stage().click("fw-send");
    stage().wait_until([&] { return view().notice() == "Couldn't forward that."; });
}

} // namespace velmo
