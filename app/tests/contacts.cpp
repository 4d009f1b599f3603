#include "messenger/contacts.h"

#include "app/tests/meeting.h"
#include "app/ui/press_guard.h"
#include "app/ui/theme.h"

#include <QAccessible>
#include <QClipboard>
#include <QGuiApplication>

namespace velmo {
namespace {

struct ContactPages : Meeting {
    /// Makes Ben and Ada contacts, and waits until both sides know.
    void introduce() {
        const auto wait_until = [](const std::function<bool()>& condition) {
            return eventually([&] {
                QCoreApplication::processEvents();
                return condition();
            });
        };
        ben_asks();
        ASSERT_TRUE(wait_until([&] { return !ada.app().requests().empty(); }));
        operations::accept_request(ada.app().messenger(), ben.account());
        ASSERT_TRUE(wait_until([&] { return !ada.app().chats().empty(); }));
    }
    std::optional<Person> ben_here() { return views::person(ada.app().messenger(), ben.account()); }
};

/// Adds people with the kinds of names that occur in practice.
void add_people(Account& account) {
    account.add_chat({.name = "Bob Marsh", .preview = "See you at eight"});
    account.add_chat({.name = "שרה כהן", .preview = "שלום"});
    account.add_chat({.name =
                          "Ünal 👩‍🚀 with a name that is far too long for any row that a window may "
                          "have, however wide"});
    account.add_person("<b>Eve</b> <img src=x>", ContactState::Blocked);
    account.add_person("Zoë", ContactState::Request);
    account.add_person("", ContactState::Request);
    account.add_person(
        "A request with a name that is far too long for any row that a window may have, however wide",
        ContactState::Request);
    account.add_person("", ContactState::Pending);
    account.add_person("Carla", ContactState::Pending);
}

} // namespace

TEST(ContactPagesPicture, ArePicturedAndAccessible) {
    Account account;
    add_people(account);
    account.open();
    Stage stage = account.show();
    account.home().openChat("chat-1");
    const std::pair<Home::Page, const char*> pages[] = {
        {Home::Contacts, "contacts"},      {Home::Requests, "requests"}, {Home::NewChat, "new-chat"},
        {Home::AddContact, "add-contact"}, {Home::Settings, "settings"}, {Home::Info, "info"},
    };
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.window().resize(dark ? QSize(720, 460) : QSize(1000, 680));
        for (const auto& [page, name] : pages) {
            account.home().openPage(page);
            stage.picture();
            stage.picture(QString(name) + (dark ? "-small-dark" : "-light"));
            stage.expect_accessible();
        }
    }
    theme().set_dark(false);
}

TEST_F(ContactPages, AcceptingARequestOpensTheChat) {
    ben_asks();
    Stage stage = show();
    stage.wait_until([&] { return stage.shows("requests-row"); });
    stage.click("requests-row");
    const auto accept = "accept-" + QString::fromStdString(ben.account());
    stage.wait_until([&] { return stage.shows(accept); });
    const auto* told = QAccessible::queryAccessibleInterface(&stage.element(accept));
    EXPECT_EQ(told->text(QAccessible::Description), "Ben") << "whom screen readers name with the button";
    stage.click(accept);
    stage.wait_until([&] { return ada.home().page() == Home::NoPage && !ada.home().chat().isEmpty(); });
    EXPECT_EQ(ada.app().chat(ada.home().chat().toStdString())->peer, ben.account());
    EXPECT_TRUE(ada.app().requests().empty());
}

/// A double click must decide about one person only.
TEST(RequestsPage, ADoubleClickDecidesAboutOnePersonOnly) {
    Account account;
    for (const char* name : {"Zoë", "Yan", "Xenia", "Walt", "Vera"})
        account.add_person(name, ContactState::Request);
    account.open();
    account.home().openPage(Home::Requests);
    Stage stage = account.show();
    const auto left = [&] { return account.app().requests().size(); };
    const auto first = [&] { return QString::fromStdString(account.app().requests().front().account); };
    const auto settle = [&] {
        for (int i = 0; i < 5; ++i)
            stage.picture();
    };
    QObject long_moment;
    guard_presses(long_moment, std::chrono::hours(1));

    stage.click("decline-" + first());
    stage.wait_until([&] { return left() == 4 && stage.value("decline-" + first(), "hovered").toBool(); });
    stage.hand().press();
    stage.hand().release();
    settle();
    EXPECT_EQ(left(), 4);

    stage.element("accept-" + first()).forceActiveFocus(Qt::TabFocusReason);
    stage.hand().press_key(Qt::Key_Tab);
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return left() == 3; });
    settle();
    EXPECT_EQ(stage.focus(), "decline-" + first());
    EXPECT_TRUE(stage.value("decline-" + first(), "visualFocus").toBool());
    stage.hand().press_key(Qt::Key_Return);
    settle();
    EXPECT_EQ(left(), 3);
}

TEST_F(ContactPages, ACodeAddsWhoeverScansItAndMakesWayForTheNext) {
    ada.home().openPage(Home::AddContact);
    Stage stage = show();
    const auto code = [&] { return stage.value("qr-code", "text").toString(); };
    stage.wait_until([&] { return !code().isEmpty(); });
    const QString first = code();
    EXPECT_FALSE(stage.shows("qr-note"));

    ASSERT_TRUE(operations::add_contact(ben, first.toStdString()).wait());
    stage.wait_until([&] { return stage.shows("qr-note") && code() != first; });
    EXPECT_EQ(stage.value("qr-note", "text"), "Ben used the last code. This is a new one.");
    EXPECT_EQ(stage.value("add-status", "text"), "Added Ben");
    EXPECT_EQ(ben_here()->state, ContactState::Active);
    stage.picture("code-used");
}

TEST_F(ContactPages, ALinkAsksItsOwner) {
    ada.home().openPage(Home::AddContact);
    Stage stage = show();
    const auto add = [&](const std::string& link, const char* outcome) {
        stage.click("their-link");
        stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
        stage.hand().type(QString::fromStdString(link));
        stage.hand().press_key(Qt::Key_Return);
        stage.wait_until(
            [&] { return stage.shows("add-status") && stage.value("add-status", "text") == outcome; });
    };
    add("https://example.com", "That isn't a contact link");
    EXPECT_FALSE(stage.element("add-contact").isEnabled());

    stage.window().resize(720, 460);
    stage.picture();
    stage.click("copy-link");
    EXPECT_EQ(stage.value("add-status", "text"), "Link copied");
    stage.wait_until([&] { return middle_of(stage.element("add-status")).y() < 460; });
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), link_of_ada());
    add(link_of_ada(), "That's your own link");
    EXPECT_NE(stage.value("their-link", "text"), "");

    add("  " + link_of(ben.messenger()) + " ", "Request sent. It's in Requests until they accept.");
    EXPECT_EQ(stage.value("their-link", "text"), "");
    EXPECT_EQ(ben_here()->state, ContactState::Pending);
    const auto me = ada.app().account().toStdString();
    stage.wait_until([&] { return views::person(ben.messenger(), me).has_value(); });
    ASSERT_TRUE(operations::accept_request(ben, me).wait());
    stage.wait_until([&] { return stage.value("add-status", "text") == "Added Ben"; });
}

TEST_F(ContactPages, AContactIsRenamedBlockedAndDeletedByKeyboardAlone) {
    introduce();
    ada.home().openPage(Home::Contacts);
    Stage stage = show();
    const auto press = [&](std::initializer_list<Qt::Key> keys) {
        for (const auto key : keys) {
            stage.hand().press_key(key);
            stage.picture();
        }
    };
    const auto menu = "contact-menu-" + QString::fromStdString(ben.account());
    for (int presses = 0; presses < 20 && stage.focus() != menu; ++presses)
        press({Qt::Key_Tab});
    ASSERT_EQ(stage.focus(), menu);

    press({Qt::Key_Return, Qt::Key_Down, Qt::Key_Return});
    ASSERT_EQ(stage.focus(), "rename-input");
    stage.picture("rename");
    stage.hand().type(" Benny ");
    press({Qt::Key_Return});
    stage.wait_until([&] { return ben_here()->display_name == "Benny"; });
    EXPECT_EQ(stage.focus(), menu);

    press({Qt::Key_Return, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    stage.wait_until([&] { return ben_here()->state == ContactState::Blocked; });

    press({Qt::Key_Return, Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    ASSERT_TRUE(stage.shows("dialog-confirm"));
    press({Qt::Key_Return});
    stage.wait_until([&] { return !ben_here(); });
}

TEST_F(ContactPages, ThePageAboutAPersonChangesWhatTheUserSeesOfThem) {
    introduce();
    ada.home().openChat(QString::fromStdString(ada.app().chats().front().id));
    ada.home().openPage(Home::Info);
    Stage stage = show();
    stage.click("show-safety");
    EXPECT_EQ(stage.value("safety-number", "text").toString().toStdString(),
              views::safety_number(ben.messenger(), ada_account()));
    stage.picture("safety-number");
    stage.click("mute");
    stage.wait_until([&] { return stage.value("mute", "on").toBool(); });
    stage.click("save-their-files");
    stage.wait_until([&] { return !stage.value("save-their-files", "on").toBool(); });
    EXPECT_EQ(ben_here()->save_files, false);

    // The field holds the user's own name for the contact, and is saved only when that changes.
    EXPECT_EQ(stage.value("alias", "text"), "");
    stage.click("info-done");
    EXPECT_EQ(ada.home().page(), Home::NoPage);
    EXPECT_FALSE(ben_here()->alias);

    ada.home().openPage(Home::Info);
    stage.click("alias");
    stage.hand().type("Benny");
    stage.click("info-done");
    stage.wait_until([&] { return ben_here()->alias == "Benny"; });
}

TEST_F(ContactPages, ThePageAboutAPersonStaysOpenIfAnActionFails) {
    introduce();
    ada.home().openChat(QString::fromStdString(ada.app().chats().front().id));
    ada.home().openPage(Home::Info);
    Stage stage = show();
    ada.refuse("UPDATE ON contact");
    stage.element("block").forceActiveFocus(Qt::TabFocusReason); // scrolls down to the button
    stage.click("block");
    stage.wait_until([&] { return ada.home().notice() == "Couldn't block them."; });
    EXPECT_EQ(ada.home().page(), Home::Info);
    EXPECT_EQ(ben_here()->state, ContactState::Active);

    ada.write([](sqlite::Connection& db) -> sqlite::Result<void> {
        std::ignore = db.run("DROP TRIGGER refuse");
        return {};
    });
    stage.click("block");
    stage.wait_until([&] { return ada.home().page() == Home::NoPage; });
    EXPECT_EQ(ben_here()->state, ContactState::Blocked);
}

TEST_F(ContactPages, TheSettingsSaveTheNameAndRenewTheLink) {
    ada.home().openPage(Home::Settings);
    Stage stage = show();
    stage.window().setHeight(2000); // makes room for all settings
    const auto old_link = link_of_ada();
    stage.click("rotate-link");
    stage.wait_until([&] { return stage.shows("settings-notice"); });
    EXPECT_NE(link_of_ada(), old_link);

    // Reopens the page, so that it starts at the top.
    ada.home().openPage(Home::Settings);
    stage.click("own-name");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    stage.hand().type("Ada Lovelace ");
    stage.click("manage-contacts");
    EXPECT_EQ(ada.home().page(), Home::Contacts);
    stage.wait_until([&] { return ada.app().my_name() == "Ada Lovelace"; });
}

} // namespace velmo
