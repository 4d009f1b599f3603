/*
 * Takes files from drops and from the clipboard through the send box to Ben, and checks the box,
 * the composer and the messages he receives. The fixture adds a temporary folder of real files to
 * a conversation between Ada and Ben. Text moves between two places: opening the box takes what is
 * in the composer as the caption, and closing it unsent gives the caption back, except around an
 * edit. Reading and sending go on in the background, so the tests wait for a state before they
 * check it. box() is null while no files are pending, so it is asked anew each time.
 */
#include "app/files/send_box.h"

#include "app/chat/attachments.h"
#include "app/chat/composer.h"
#include "app/tests/conversation.h"
#include "app/tests/sample_files.h"
#include "app/ui/theme.h"
#include "messenger/files.h"

#include <QClipboard>
#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QImage>
#include <QMimeData>
#include <QStyleHints>

#include <fstream>
#include <gmock/gmock.h>

/// Tests sending files, wherever the user takes them from.
namespace velmo {
namespace {

struct SendBoxTest : testing::Test, Conversation {
    TemporaryFolder folder;
    /// Usable while no chat is open, unlike `view()`.
    ChatView& pane = view();

    // Makes the address without touching the disk, so it also serves for files that are missing
    // and for folders.
    QUrl url(const char* name) {
        return QUrl::fromLocalFile(QString::fromStdString((folder.path() / name).native()));
    }
    // The stream is a temporary, so the file is written and closed before its address is returned.
    // Folders in the name must exist already.
    QUrl file(const char* name, std::string_view content = "text") {
        std::ofstream(folder.path() / name) << content;
        return url(name);
    }
    QUrl photo(const char* name) { return file(name, text_of(sample_photo({800, 600}))); }

    SendBox* box() { return pane.attachments()->box(); }
    // Waits for the caption field, so that typing right after goes there. If the box is already
    // open the wait ends at once, and a test that adds files must wait for the list itself. A drop
    // that opens no box would wait in vain.
    void drop(const QList<QUrl>& files) {
        hand().drop(middle_of(stage().element("messages")), files);
        stage().wait_until([&] { return box() && find_element(stage().window(), "caption"); });
    }
    // Gives an empty list both for an empty box and for no box. box() is checked before each row
    // is read.
    QStringList files_in_box() {
        QStringList names;
        for (int row = 0; box() && row < box()->files()->rowCount(); ++row)
            names += box()->files()->index(row, 0).data(Qt::UserRole).value<PendingRow>().name;
        return names;
    }
    QString written() { return stage().value("composer", "text").toString(); }
    void press(Qt::Key key) { hand().press_key(key); }

    /// The messages in Ben's chat, each as "file: text", with "> " before a reply.
    std::vector<std::string> bens_messages() {
        std::vector<std::string> messages;
        for (const MessageEntry& message : views::message_page(ben(), chat(), 20).value())
            messages.push_back((message.reply ? "> " : "") + (message.file ? message.file->name : "") + ": " +
                               message.text.value_or(""));
        return messages;
    }
    // The comparison after the wait prints both lists if they still differ.
    void expect_for_ben(const std::vector<std::string>& messages) {
        stage().wait_until([&] { return bens_messages() == messages; });
        EXPECT_EQ(bens_messages(), messages);
    }
};

} // namespace

/// A single file carries the caption. With several files or in a reply, the caption is a message of its own.
TEST_F(SendBoxTest, SendsFilesWithTheirCaption) {
    hear("Well?");
    // Grows with each send, so every comparison covers the whole conversation and would show a
    // message sent twice or out of order.
    std::vector<std::string> expected = {": Well?"};
    const auto send = [&](const QList<QUrl>& files, const char* caption, bool answers,
                          const std::vector<std::string>& messages) {
        if (answers)
            pane.composer()->reply(ChatItem(pane.messages()->items().front()));
        drop(files);
        hand().type(caption);
        press(Qt::Key_Return);
        EXPECT_EQ(box(), nullptr);
        // The reply is used up by sending: the composer is back to plain writing.
        EXPECT_EQ(pane.composer()->task(), Composer::Writing);
        expected.insert(expected.end(), messages.begin(), messages.end());
        expect_for_ben(expected);
    };
    const QUrl a = file("a.txt"), b = photo("b.jpg");
    // One file and its caption make one message.
    send({a}, "one", false, {"a.txt: one"});
    // Two files make two messages without text, followed by the caption with its outer spaces
    // removed.
    send({b, a}, " two ", false, {"b.jpg: ", "a.txt: ", ": two"});
    // In a reply it is the caption that answers, and the file goes ahead of it as an ordinary
    // message.
    send({a}, "three", true, {"a.txt: ", "> : three"});
    // A caption of spaces counts as none, so the first file carries the reply instead and the
    // second file doesn't.
    send({a, b}, "  ", true, {"> a.txt: ", "b.jpg: "});
}

/// If the drop counted as a move, the file manager would delete the files.
TEST_F(SendBoxTest, CopiesWhatIsDropped) {
    QMimeData content;
    content.setUrls({file("a.txt")});
    const QPointF place = middle_of(stage().element("messages"));
    const auto actions = Qt::CopyAction | Qt::MoveAction;
    QDragEnterEvent enter(place.toPoint(), actions, &content, Qt::LeftButton, Qt::NoModifier);
    QDragMoveEvent move(place.toPoint(), actions, &content, Qt::LeftButton, Qt::NoModifier);
    // Hides the fixture's drop() for the rest of this test.
    QDropEvent drop(place, actions, &content, Qt::LeftButton, Qt::NoModifier);
    for (QDropEvent* event : {static_cast<QDropEvent*>(&enter), static_cast<QDropEvent*>(&move), &drop}) {
        // Proposes a move at each stage, as a file manager may. The window has to change it to a
        // copy itself, and the drop event is asked for the result.
        event->setDropAction(Qt::MoveAction);
        QCoreApplication::sendEvent(&stage().window(), event);
    }
    EXPECT_EQ(drop.dropAction(), Qt::CopyAction);
    stage().wait_until([&] { return box() != nullptr; });
}

TEST_F(SendBoxTest, GivesTheCaptionBack) {
    // Gives Ada a message of her own, which the Up key picks for editing further down.
    ASSERT_TRUE(operations::send_text(ada(), chat(), {.text = "Mine"}).wait());
    stage().wait_until([&] { return list().last_visible() == 0; });
    const QUrl a = file("a.txt"), b = file("b.txt");
    hand().type("hello ");
    drop({a, b});
    // The text has moved: the composer is empty, and the caption holds "hello" without the space
    // at its end.
    EXPECT_EQ(written(), "");
    EXPECT_EQ(box()->caption(), "hello");
    EXPECT_EQ(stage().focus(), "caption");
    hand().type(" Ben");
    // Removing the last file closes the box.
    stage().click("remove-pending-0");
    // The second file has moved up to row 0, so the same button name removes it.
    stage().click("remove-pending-0");
    EXPECT_EQ(box(), nullptr);
    EXPECT_EQ(written(), "hello Ben");
    EXPECT_EQ(stage().focus(), "composer");

    // Clicking beside the card closes it; clicking on it doesn't. At first, clicks beside it are ignored,
    // since they may belong to the double click that chose the file.
    drop({a});
    stage().click("box-title");
    const auto press_beside = [&] { hand().click(middle_of(stage().element("chat-title"))); };
    press_beside();
    EXPECT_TRUE(box());
    // Waits a little longer than a double click can last, after which a click beside the card
    // counts.
    const QDeadlineTimer moment(QGuiApplication::styleHints()->mouseDoubleClickInterval() + 100);
    stage().wait_until([&] { return moment.hasExpired(); });
    press_beside();
    EXPECT_FALSE(box());
    EXPECT_EQ(written(), "hello Ben");

    // When the user goes to another chat, the caption becomes the draft of this one.
    drop({a});
    // An empty id leaves the chat with none open.
    pane.home().openChat({});
    EXPECT_EQ(box(), nullptr);
    pane.home().openChat(QString::fromStdString(chat()));
    EXPECT_EQ(written(), "hello Ben");

    // An edited message keeps its text. The caption, like anything written before the edit, comes back when
    // the edit ends.
    pane.composer()->set_text({});
    press(Qt::Key_Up);
    EXPECT_EQ(written(), "Mine");
    drop({a});
    // The text in the composer belongs to the edited message, so this time it isn't taken as the
    // caption.
    EXPECT_EQ(box()->caption(), "");
    hand().type("new");
    // The first Escape closes the box and keeps the edit; the second ends the edit and brings
    // "new" into the composer.
    press(Qt::Key_Escape);
    EXPECT_EQ(written(), "Mine");
    press(Qt::Key_Escape);
    EXPECT_EQ(written(), "new");
}

TEST_F(SendBoxTest, ReceivesPastedFilesAndPictures) {
    const Bytes photo_bytes = sample_photo({80, 60});
    const QByteArray jpeg(reinterpret_cast<const char*>(photo_bytes.data()), std::ssize(photo_bytes));
    struct Case {
        const char* what;
        QList<QUrl> urls;
        QString text;
        QByteArray picture; ///< as image/jpeg
        QStringList in_box;
        QString in_composer;
    };
    const QUrl a = file("a.txt");
    std::filesystem::create_directory(folder.path() / "Holiday");
    const QString address = "https://velmo.example/photo";
    // This letter takes two bytes in UTF-8. 2001 of them make 4002 bytes and become a file, while
    // 2000 make 4000 bytes and stay a text, so the limit counts bytes and not characters.
    const QString long_text = QString(2001, QChar(0x5E9));
    // The cases settle what wins when the clipboard offers several things. A file beats its own
    // name given as text. A picture beats a text that is just an address, but yields to other
    // text. A folder isn't pasted: what lies beside it is used, and its name alone gives nothing.
    const Case cases[] = {
        {"files come with their names as a text", {a}, a.toString(), {}, {"a.txt"}, ""},
        {"an address of the web is a text", {QUrl(address)}, address, {}, {}, address},
        {"a long text", {}, long_text, {}, {"Pasted text.txt"}, ""},
        {"one that a message holds", {}, long_text.left(2000), {}, {}, long_text.left(2000)},
        {"a picture", {}, "", jpeg, {"Pasted Image.jpg"}, ""},
        {"a picture from a web page", {}, address, jpeg, {"Pasted Image.jpg"}, ""},
        {"a picture of a text", {}, "As a text", jpeg, {}, "As a text"},
        {"a folder with its name as a text", {url("Holiday")}, url("Holiday").toLocalFile(), {}, {}, ""},
        {"a folder beside a picture",
         {url("Holiday")},
         url("Holiday").toString(),
         jpeg,
         {"Pasted Image.jpg"},
         ""},
        {"a folder beside a text", {url("Holiday")}, "As a text", {}, {}, "As a text"},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        // The clipboard takes ownership in setMimeData(), so this isn't deleted here.
        auto* copied = new QMimeData;
        if (!test.urls.isEmpty())
            copied->setUrls(test.urls);
        copied->setText(test.text);
        if (!test.picture.isEmpty())
            copied->setData("image/jpeg", test.picture);
        QGuiApplication::clipboard()->setMimeData(copied);
        hand().press_key(Qt::Key_V, Qt::ControlModifier);
        stage().wait_until([&] { return files_in_box() == test.in_box && written() == test.in_composer; });
        EXPECT_EQ(pane.notice(), "");
        pane.attachments()->close();
        // Comes after closing the box, which may put a caption back into the composer; the next
        // case needs both empty.
        pane.composer()->set_text({});
    }

    // Other Qt programs copy pictures without a file format. Pasting also works by mouse, and while the box
    // is open.
    QGuiApplication::clipboard()->setImage(QImage::fromData(jpeg));
    stage().click("composer", Qt::RightButton);
    stage().click("paste");
    stage().wait_until([&] { return files_in_box() == QStringList("Pasted Image.png"); });
    hand().press_key(Qt::Key_V, Qt::ControlModifier);
    stage().wait_until([&] { return files_in_box().size() == 2; });
    // With the box open, pasting adds a second file and leaves the caption alone.
    EXPECT_EQ(box()->caption(), "");
}

TEST_F(SendBoxTest, PacksFoldersAndTellsWhatItCannotRead) {
    std::filesystem::create_directory(folder.path() / "Holiday");
    photo("Holiday/b.jpg");
    for (const QUrl& nothing : {url("gone.txt"), QUrl("https://velmo.example/photo.jpg")}) {
        // Calls the hand directly, as the fixture's drop() would wait for a box that doesn't open
        // here.
        hand().drop(middle_of(stage().element("messages")), {nothing});
        stage().wait_until([&] { return pane.notice() == "Couldn't read that file."; });
        EXPECT_EQ(box(), nullptr);
        // Clears the notice, since the next round waits for the same words and would pass on the
        // old ones.
        pane.show_notice({});
    }
    drop({file("a.txt"), url("Holiday"), url("gone.txt")});
    // The folder arrives as one zip file. The missing file is left out and the box remembers that,
    // as the next line checks.
    stage().wait_until([&] { return files_in_box() == QStringList({"a.txt", "Holiday.zip"}); });
    EXPECT_TRUE(box()->lacks_files());
    // A file that is gone when it should be sent doesn't hold up the others.
    std::filesystem::remove(folder.path() / "a.txt");
    hand().type("hello");
    press(Qt::Key_Return);
    stage().wait_until([&] { return pane.notice().startsWith("Couldn't send a.txt: "); });
    // The box held two files, so the caption goes as a message of its own although just one file
    // could be sent.
    expect_for_ben({"Holiday.zip: ", ": hello"});

    pane.composer()->reply(ChatItem(pane.messages()->items().back()));
    drop({file("b.txt")});
    // The file is in the box already. It is read again when it is sent, which is why removing it
    // now makes the sending fail.
    std::filesystem::remove(folder.path() / "b.txt");
    press(Qt::Key_Return);
    stage().wait_until([&] { return pane.notice().startsWith("Couldn't send b.txt: "); });
    EXPECT_EQ(pane.composer()->task(), Composer::Answering) << "another file may answer";
}

TEST_F(SendBoxTest, SendsALongMessageAsAFile) {
    // 4001 bytes are one more than a message holds. A long text typed or set in the composer
    // becomes a file on Return, just as a long paste does at once.
    pane.composer()->set_text(QString(4001, 'a'));
    press(Qt::Key_Return);
    EXPECT_EQ(written(), "");
    expect_for_ben({"Message.txt: "});
    EXPECT_EQ(views::message_page(ben(), chat(), 1).value()[0].file->size, 4001);
}

TEST_F(SendBoxTest, IsPicturedAndAccessible) {
    // Takes the picture in both themes and goes back to light before checking accessibility, so
    // later steps start from the same theme.
    const auto take_pictures = [&](const QString& name) {
        for (const bool dark : {false, true}) {
            theme().set_dark(dark);
            stage().picture(name + (dark ? "-dark" : "-light"));
        }
        theme().set_dark(false);
        stage().expect_accessible();
    };
    drop({photo("photo.jpg")});
    EXPECT_EQ(box()->title(), "Send a Picture");
    // The preview is loaded after the box opens, and without the wait the picture might lack it.
    stage().wait_until([&] { return !box()->picture().isNull(); });
    take_pictures("box-one");
    // Adds to the open box, 1 + 3 = 4 files. The name with tags must appear as written, and "no
    // picture.png" holds plain text, so there is no image to preview.
    drop({file("notes.pdf"), file("<b>bold<b>.exe"), file("no picture.png")});
    stage().wait_until([&] { return box()->title() == "Send 4 Files"; });
    take_pictures("box-many");
    // The same file twenty times isn't merged: 4 + 20 = 24 rows, more than the small window below
    // can show at once.
    drop(QList<QUrl>(20, file("another.txt")));
    stage().wait_until([&] { return files_in_box().size() == 24; });
    stage().window().resize(720, 460);
    take_pictures("box-small");
}

} // namespace velmo
