#include "messenger/notes.h"

#include "app/home/notes_panel.h"
#include "app/tests/conversation.h"
#include "app/ui/theme.h"
#include "messenger/engine/state.h"
#include "messenger/files.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
#include "messenger/todos.h"

#include <QInputMethodEvent>

namespace velmo {
namespace {

struct NotesTest : Conversation, testing::Test {
    Home& home() { return *shell().home(); }
    QString text() { return stage().value("note-editor", "text").toString(); }
    std::vector<std::string> todos(const std::string& of) {
        std::vector<std::string> texts;
        for (const auto& list : views::todo_lists(ada(), of).value())
            for (const auto& todo : list.todos)
                texts.push_back((todo.done_at ? "(" : "") + todo.text);
        return texts;
    }
};

TEST_F(NotesTest, BothWriteAndTheCaretStaysWithItsText) {
    stage().click("chat-notes");
    stage().click("note-editor");
    hand().type("Plan");
    auto bens = OpenNote::open(ben(), chat()).value();
    std::u16string seen = bens->text();
    const auto bens_text = [&] {
        if (const auto op = bens->take_edit())
            seen = op->apply(seen).value();
        return seen;
    };
    stage().wait_until([&] { return bens_text() == u"Plan" && bens->connected(); });

    ASSERT_TRUE(bens->edit(textop::diff(seen, u"Our Plan")));
    stage().wait_until([&] { return text() == "Our Plan"; });
    EXPECT_EQ(stage().value("note-editor", "cursorPosition"), 8);
    hand().type("s");
    seen = u"Our Plan";
    stage().wait_until([&] { return text() == "Our Plans" && bens_text() == u"Our Plans"; });

    // Undo reverts what Ada wrote, but nothing that Ben wrote.
    for (int press = 0; press < 2; ++press) {
        hand().press_key(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(text(), "Our ");
    }
    hand().press_key(Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(text(), "Our Plans");
    for (const char* step : {"undo", "redo"}) {
        stage().click("note-editor", Qt::RightButton);
        stage().click(step);
        EXPECT_EQ(text(), step == std::string("undo") ? "Our " : "Our Plans");
    }

    bens->select(0, 3);
    stage().wait_until([&] { return stage().shows("note-mark"); });
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage().picture(dark ? "note-dark" : "note");
    }
    theme().set_dark(false);
    stage().expect_accessible();
}

TEST_F(NotesTest, EditsOfOthersDontInterruptComposing) {
    stage().click("chat-notes");
    stage().click("note-editor");
    auto bens = OpenNote::open(ben(), chat()).value();
    std::u16string seen;
    const auto see = [&](const QString& whole) {
        stage().wait_until([&] {
            if (const auto op = bens->take_edit())
                seen = op->apply(seen).value();
            return bens->connected() && seen == whole.toStdU16String() && text() == whole;
        });
    };
    const auto write = [&](const QString& whole) {
        ASSERT_TRUE(bens->edit(textop::diff(seen, whole.toStdU16String())));
        seen = whole.toStdU16String();
        stage().wait_until([&] { return text() == whole; });
    };

    // Both write at the same place.
    hand().type("an");
    see("an");
    write("an bob");
    hand().type("n");
    see("ann bob");
    EXPECT_EQ(stage().value("note-editor", "cursorPosition"), 3);

    // Text that an input method is still composing moves with the caret and isn't sent to anyone.
    auto& field = stage().element("note-editor");
    const auto compose = [&](const QString& shown, const QString& done = {}) {
        QInputMethodEvent event(shown, {{QInputMethodEvent::Cursor, int(shown.size()), 1, {}}});
        event.setCommitString(done);
        QCoreApplication::sendEvent(&field, &event);
    };
    const auto place = [&] { return field.property("cursorRectangle").toRectF(); };
    const qreal before = place().left();
    compose("にほ");
    const qreal width = place().left() - before;
    EXPECT_GT(width, 0);
    write("x\nann bob");
    EXPECT_EQ(field.property("preeditText"), "にほ");
    EXPECT_EQ(place().left(), before + width);
    stage().picture("note-composing");
    compose("", "日本");
    see("x\nann日本 bob");

    // The first letter makes the paragraph run from right to left.
    hand().press_key(Qt::Key_End);
    hand().press_key(Qt::Key_Return);
    hand().type("שלום a");
    see("x\nann日本 bob\nשלום a");
    EXPECT_GT(place().left(), field.width() / 2);
}

TEST_F(NotesTest, WhatSomebodyReadsStaysInViewWhileOthersWrite) {
    auto bens = OpenNote::open(ben(), chat()).value();
    std::u16string all;
    for (int line = 0; line < 300; ++line)
        all += QString("Line %1\n").arg(line).toStdU16String();
    ASSERT_TRUE(bens->edit(textop::diff(bens->text(), all)));
    stage().click("chat-notes");
    stage().wait_until([&] { return text().size() == qsizetype(all.size()); });
    auto& field = stage().element("note-editor");
    const auto place = [&](const QString& line) {
        QRectF place;
        QMetaObject::invokeMethod(&field, "positionToRectangle", Q_RETURN_ARG(QRectF, place),
                                  Q_ARG(int, int(text().indexOf(line))));
        return field.mapToScene(place.topLeft()).y();
    };
    const qreal top = field.parentItem()->parentItem()->mapToScene({}).y();
    EXPECT_LT(place("Line 0\n") - top, 50); // the note opens at its beginning

    stage().click("note-editor");
    hand().press_key(Qt::Key_Home, Qt::ControlModifier);
    hand().press_key(Qt::Key_PageDown);
    EXPECT_GT(stage().value("note-editor", "cursorPosition").toInt(), text().indexOf("Line 10\n"));
    hand().press_key(Qt::Key_End, Qt::ControlModifier);
    hand().scroll(middle_of(field), 2000);
    stage().wait_until([&] { return place("Line 200\n") > top; });
    const qreal before = place("Line 200\n");
    ASSERT_TRUE(bens->edit(textop::diff(all, u"New\n\n\n" + all)));
    stage().wait_until([&] { return text().startsWith("New"); });
    EXPECT_EQ(place("Line 200\n"), before);
}

TEST_F(NotesTest, ThePanelLeavesTheChatRoomInTheSmallestWindow) {
    operations::send_file(ada(), chat(), {.content = Bytes(3000, 'a'), .name = "notes.txt"}).wait().value();
    stage().wait_until([&] { return list().last_visible() == 0; });
    const auto file = view().messages()->items()[0].file().value<ChatFile>().id();
    stage().window().resize(720, 460);
    stage().click("chat-notes");
    stage().wait_until([&] { return stage().shows("notes-tab") && stage().shows("saveas-" + file); });
    stage().picture("note-small");

    const auto place = [&](const QString& name) {
        const QQuickItem& item = stage().element(name);
        return item.mapRectToScene(item.boundingRect());
    };
    EXPECT_GE(stage().value("composer", "width").toReal(), 110);
    EXPECT_LE(place("saveas-" + file).right(), place("file-" + file).right());
    stage().click("composer");
    hand().type("Here");
    EXPECT_EQ(stage().value("composer", "text"), "Here");

    EXPECT_FALSE(stage().shows("attach"));
    stage().click("notes-close");
    for (const QString& button : {QString("attach"), QString("stickers-button"), "show-" + file})
        stage().wait_until([&] { return stage().shows(button); });
}

TEST_F(NotesTest, ANoteThatIsFullSaysSo) {
    auto bens = OpenNote::open(ben(), chat()).value();
    std::u16string almost(OpenNote::longest - 1, u'x');
    for (std::size_t end = 50; end < almost.size(); end += 50)
        almost[end] = u'\n';
    ASSERT_TRUE(bens->edit(textop::diff(bens->text(), almost)));
    stage().click("chat-notes");
    stage().wait_until([&] { return text().size() == qsizetype(almost.size()); });
    const auto says = [&](const QString& words) {
        return stage().value("note-footnote", "text").toString().contains(words);
    };
    stage().element("note-editor").forceActiveFocus(); // can't be clicked: its middle is far below the window
    hand().type("ab");
    EXPECT_EQ(text().size(), qsizetype(OpenNote::longest));
    EXPECT_TRUE(says("100,000 characters at most"));
    stage().picture("note-full");
    hand().press_key(Qt::Key_Backspace);
    EXPECT_FALSE(says("100,000"));
}

/// Somebody else's server may not know how velmo's programs write together.
TEST_F(NotesTest, SaysWhenOthersOnlySeeItAfterAPause) {
    stage().click("chat-notes");
    const auto note = ada().state().notes.of(chat());
    ASSERT_TRUE(note);
    stage().wait_until([&] { return note->connected(); });
    note->on_frame({{"t", "pad"}, {"pad", note->pad}, {"text", ""}, {"rev", 0}});
    stage().wait_until([&] { return stage().shows("note-by-copies"); });
    stage().picture("note-by-copies");
}

TEST_F(NotesTest, TodosAreAddedTickedAndChanged) {
    home().notes()->showTodos();
    stage().click("new-list");
    stage().wait_until([&] { return stage().focus() == "todo-edit"; });
    hand().type("Trip");
    hand().press_key(Qt::Key_Return);
    stage().wait_until([&] { return views::todo_lists(ada(), chat()).value().at(0).title == "Trip"; });
    EXPECT_EQ(stage().focus().left(9), "todo-add-");
    const auto list = QString::fromStdString(views::todo_lists(ada(), chat()).value().at(0).id);

    stage().click("todo-add-" + list);
    for (const char* todo :
         {"Tickets", "A rather long to-do that needs more than one line in the panel", "Maps"}) {
        hand().type(todo);
        hand().press_key(Qt::Key_Return); // the caret stays in the field for the next to-do
    }
    stage().wait_until([&] { return todos(chat()).size() == 3; });
    const auto first = QString::fromStdString(views::todo_lists(ada(), chat()).value().at(0).todos.at(0).id);
    stage().click("tick-" + first);
    stage().wait_until([&] { return todos(chat()).at(0) == "(Tickets"; });
    stage().picture("todos");
    stage().expect_accessible();

    const auto last = QString::fromStdString(views::todo_lists(ada(), chat()).value().at(0).todos.at(2).id);
    stage().click("todo-text-" + last);
    hand().press_key(Qt::Key_Backspace);
    stage().click("new-list"); // leaving the field saves its text; it is empty, so the to-do goes
    stage().wait_until([&] { return todos(chat()).size() == 2; });

    const auto second = QString::fromStdString(views::todo_lists(ada(), chat()).value().at(0).todos.at(1).id);
    hand().click(middle_of(stage().element("todo-text-" + second)), Qt::RightButton);
    stage().wait_until([&] { return stage().shows("todo-delete"); });
    hand().press_key(Qt::Key_Escape);
    stage().wait_until([&] { return !stage().shows("todo-delete"); });
    stage().click("todo-text-" + second);
    hand().type("Shoes");
    home().notes()->toggle(); // closing the panel saves the text, too
    stage().wait_until([&] { return todos(chat()).at(1) == "Shoes"; });
    stage().wait_until([&] { return stage().shows("todo-bar"); });
    stage().picture("todo-bar");
    stage().click("todo-bar");
    EXPECT_TRUE(home().notes()->on_todos());

    home().notes()->toggle();
    home().openPage(Home::Todos);
    stage().wait_until([&] { return stage().shows("todos-tick-" + first); });
    stage().picture("todos-page");
    stage().expect_accessible();
    stage().click("todos-tick-" + first);
    stage().wait_until([&] { return stage().element("todos-text-" + first).isEnabled(); });
    EXPECT_EQ(todos(chat()).at(0), "Tickets");
    stage().click("todos-text-" + first);
    EXPECT_EQ(home().page(), Home::NoPage);
    EXPECT_TRUE(home().notes()->shown() && home().notes()->on_todos());
}

TEST(Todos, WhatCannotBeStoredStaysInItsField) {
    Account ada;
    ada.open();
    ada.refuse("INSERT ON todo");
    Stage stage = ada.show();
    ada.home().openPage(Home::Todos);
    stage.click("todo-add-");
    stage.hand().type("Milk");
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.value("todo-add-", "text") == "Milk"; });
}

TEST_F(NotesTest, TheKeyboardIsNeverLost) {
    home().openPage(Home::Todos);
    stage().click("todo-add-");
    for (std::size_t count = 1; count <= 2; ++count) {
        hand().type("One more");
        hand().press_key(Qt::Key_Return);
        stage().wait_until(
            [&] { return todos("").size() == count && stage().focus().startsWith("todo-add-l"); });
    }
    home().closePage();
    stage().click("chat-notes");
    stage().click("note-editor");
    hand().press_key(Qt::Key_K, Qt::ControlModifier);
    ASSERT_EQ(stage().focus(), "qs-input");
    hand().press_key(Qt::Key_Escape);
    EXPECT_EQ(stage().focus(), "note-editor") << "a note must not go on in a message";
    hand().type("Here");
    hand().press_key(Qt::Key_Left);
    home().openPage(Home::Settings);
    home().closePage();
    hand().type("!");
    EXPECT_EQ(text(), "Her!e");
    home().notes()->toggle();
    EXPECT_EQ(stage().focus(), "composer");

    // The focused field scrolls into view.
    for (int i = 0; i < 40; ++i)
        operations::add_todo_to_chat(ada(), chat(), "One of many").wait().value();
    home().notes()->showTodos();
    stage().click("new-list");
    stage().wait_until([&] {
        return stage().focus() == "todo-edit" &&
               stage().element("todo-edit").mapToScene({0, 20}).y() < stage().window().height();
    });

    // When the focused to-do is deleted, the focus moves to the next one.
    home().openPage(Home::Todos);
    const auto todos = views::todo_lists(ada(), chat()).value().at(0).todos;
    const auto tick = [&](int todo) { return "todos-tick-" + QString::fromStdString(todos.at(todo).id); };
    stage().element(tick(0)).forceActiveFocus(Qt::TabFocusReason);
    for (const auto key : {Qt::Key_Menu, Qt::Key_Down, Qt::Key_Return})
        hand().press_key(key);
    stage().wait_until([&] { return stage().focus() == tick(1); });
}

TEST_F(NotesTest, AMessageBecomesATodo) {
    const auto message = hear("Call the dentist");
    hand().click(row(message).mapToScene({60, 14}), Qt::RightButton);
    stage().click("menu-todo");
    stage().wait_until([&] { return todos(chat()) == std::vector<std::string>{"Call the dentist"}; });
    stage().wait_until([&] { return home().notes()->shown(); });
}

} // namespace
} // namespace velmo
