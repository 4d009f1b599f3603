#include "app/calls/call_chat.h"
#include "app/content/file_actions.h"
#include "app/lock/auto_lock.h"
#include "app/lock/pin_form.h"
#include "app/tests/conversation.h"
#include "app/tests/open_files.h"
#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/files.h"

#include <QAccessible>
#include <QQmlProperty>

#include <gmock/gmock.h>
#include <random>
#include <thread>

namespace velmo {

using testing::IsEmpty;

namespace {

constexpr auto pin = "135790";
constexpr auto secret_pin = "246802";

} // namespace

TEST(AutoLock, LocksAsChosen) {
    using enum AutoLock::Event;
    using enum LockTiming;
    constexpr AutoLock::Decision nothing{}, lock{.lock = true}, greet{.come_forward = true},
        lock_and_greet{.lock = true, .come_forward = true};
    struct Case {
        const char* what;
        AutoLock::Situation before;
        AutoLock::Decision when_away;
        int seconds;
        AutoLock::Situation after;
        AutoLock::Decision when_back;
    };
    const Case cases[] = {
        {"at once", {.pin = true}, lock, 0, {.pin = true, .locked = true}, greet},
        {"no PIN", {}, nothing, 100, {}, nothing},
        {"in a call", {.pin = true, .in_call = true}, nothing, 100, {.pin = true}, nothing},
        {"59 seconds",
         {.pin = true, .timing = OneMinute},
         nothing,
         59,
         {.pin = true, .timing = OneMinute},
         nothing},
        {"a minute",
         {.pin = true, .timing = OneMinute},
         nothing,
         60,
         {.pin = true, .timing = OneMinute},
         lock_and_greet},
        {"back in a call",
         {.pin = true, .timing = OneMinute},
         nothing,
         60,
         {.pin = true, .in_call = true, .timing = OneMinute},
         nothing},
        {"on restart",
         {.pin = true, .timing = OnRestart},
         nothing,
         100,
         {.pin = true, .timing = OnRestart},
         nothing},
        {"locked before",
         {.pin = true, .locked = true},
         nothing,
         100,
         {.pin = true, .locked = true},
         nothing},
    };
    for (const auto& [what, before, when_away, seconds, after, when_back] : cases) {
        AutoLock rules;
        EXPECT_EQ(rules.decide(Away, before), when_away) << what;
        rules.let_time_pass(std::chrono::seconds(seconds));
        EXPECT_EQ(rules.decide(Back, after), when_back) << what;
    }
    EXPECT_EQ(AutoLock().decide(Hidden, {.pin = true, .secret_account = true, .timing = OnRestart}), lock);
    EXPECT_EQ(AutoLock().decide(Hidden, {.pin = true}), nothing);
}

TEST(LockScreen, TakesAPinByKeysAndPointer) {
    Account account;
    account.set_pin(pin);
    account.open();
    Stage stage = account.show();
    EXPECT_EQ(stage.window().title(), "velmo");
    stage.expect_accessible();
    stage.picture("lock");

    // The user is still typing a message when the screen locks. Its digits mustn't count towards the PIN.
    stage.hand().type("at 10");
    account.shell().set_away(true);
    account.shell().set_away(false);
    EXPECT_EQ(account.shell().lock_screen()->digits(), 0);

    stage.hand().type("x1۳ "); // a 3 as Persian keyboards type it
    stage.click("pin-5");
    stage.hand().press_key(Qt::Key_Backspace);
    EXPECT_EQ(account.shell().lock_screen()->digits(), 2);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(account.shell().lock_screen()->digits(), 2);
    for (const char* key : {"pin-5", "pin-7", "pin-9", "pin-0"})
        stage.click(key);
    stage.wait_until([&] { return account.shell().home() != nullptr; });
    EXPECT_EQ(account.app().my_name(), "Ada");
}

TEST(LockScreen, TakesKeysThatTypeDigitsOnlyWithShift) {
    Account account;
    account.set_pin(pin);
    account.open();
    Stage stage = account.show();
    stage.hand().type("a");
    const std::pair<const char*, quint32> french_keys[] = {{"&", 10}, {"\"", 12}, {"(", 14},
                                                           {"è", 16}, {"q", 38},  {"ç", 18}};
    for (const auto& [text, scan_code] : french_keys) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, Qt::NoModifier, scan_code, 0, 0, text);
        QCoreApplication::sendEvent(&stage.window(), &key);
    }
    // Some keyboards have the digits in another order.
    QKeyEvent key(QEvent::KeyPress, Qt::Key_0, Qt::ShiftModifier, 16, 0, 0, "0");
    QCoreApplication::sendEvent(&stage.window(), &key);
    stage.wait_until([&] { return account.shell().home() != nullptr; });
}

TEST(LockScreen, WrongPinsCauseDelays) {
    Account account;
    account.set_pin(pin);
    account.open();
    {
        Stage stage = account.show();
        for (const char* status : {"Wrong PIN", "Wrong PIN", "Try again in 1 s"}) {
            account.unlock("000000");
            EXPECT_EQ(account.shell().lock_screen()->status(), status);
        }
        stage.hand().type("1");
        stage.click("pin-1");
        EXPECT_EQ(account.shell().lock_screen()->digits(), 0);
        stage.wait_until([&] { return account.shell().lock_screen()->is_ready(); });
        EXPECT_EQ(account.shell().lock_screen()->status(), "Wrong PIN");
    }
    account.unlock("000000");

    // Neither a restart nor reopening the lock screen shortens the wait.
    account.close();
    account.open();
    EXPECT_EQ(account.shell().lock_screen()->status(), "Try again in 2 s");
}

TEST(LockScreen, KeepsAnAccountThatDoesntOpen) {
    Account account;
    account.set_pin(pin);
    account.open();
    std::filesystem::remove(account.folder() / "velmo.db");
    bool failed = false;
    QObject::connect(&account.shell(), &Shell::failed, [&] {
        failed = true;
        account.shell().lock_screen()->show_open_failure("Why.");
    });
    account.unlock(pin);
    EXPECT_TRUE(failed);
    EXPECT_EQ(account.shell().lock_screen()->status(), "Your account couldn't be opened. Why.");
    EXPECT_FALSE(std::filesystem::exists(account.folder() / "velmo.db")) << "a new account in its place";
    EXPECT_TRUE(account.shell().lock_screen()->is_ready());
}

TEST(Locksmith, EndsWithItsJobs) {
    const TemporaryFolder folder;
    bool done = false;
    {
        Locksmith locksmith(folder.path(), Account::keys());
        locksmith.run([&](Vault&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            done = true;
        });
    }
    EXPECT_TRUE(done);
}

TEST(Locksmith, OpensNoAccountAfterItWasDestroyed) {
    const TemporaryFolder folder;
    const auto keys = std::make_shared<AskingKeys>();
    std::promise<bool> opened;
    {
        Locksmith locksmith(folder.path(), keys);
        locksmith.run([&](Vault& vault) { opened.set_value(vault.open_account().has_value()); });
    }
    keys->answered.set_value();
    EXPECT_FALSE(opened.get_future().get());
}

TEST(LockScreen, SaysSoWhenAnAccountTakesLongToOpen) {
    Account account;
    account.set_pin(pin);
    Locksmith locksmith(account.folder(), Account::keys());
    LockScreen lock_screen(locksmith, false, false); // nobody opens what it unlocks
    lock_screen.type(pin);
    while (lock_screen.status().isEmpty())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(lock_screen.status().startsWith("Opening your account…"))
        << lock_screen.status().toStdString();
}

TEST(LockScreen, OpensWhenThePinWasTurnedOffMeanwhile) {
    Account account;
    account.set_pin(pin);
    account.open();
    account.shell().locks().locksmith().run([](Vault& vault) { EXPECT_TRUE(vault.remove_pin(pin)); });
    account.unlock(pin);
    ASSERT_TRUE(account.shell().home());
    EXPECT_EQ(account.app().my_name(), "Ada");
}

TEST(Lock, LockingRemovesEverythingOfTheAccountFromTheWindow) {
    Account account;
    const auto chat = QString::fromStdString(account.add_chat({.name = "Ben", .unread = 3}));
    account.set_pin(pin);
    account.open();
    account.unlock(pin);
    Stage stage = account.show();
    account.home().openChat(chat);
    stage.hand().type("Dear Ben");
    stage.click("new");
    stage.wait_until([&] { return stage.shows("new-chat"); });

    account.shell().lock();
    EXPECT_TRUE(stage.shows("lock"));
    for (const char* element : {"new-chat", "composer", "sidebar-edge"})
        EXPECT_FALSE(stage.shows(element)) << element;
    EXPECT_EQ(stage.window().title(), "velmo");
    stage.picture("locked");
    stage.wait_until([&] { return open_files(account.folder()).empty(); });

    account.unlock(pin);
    stage.wait_until([&] { return stage.shows("composer"); });
    EXPECT_EQ(stage.value("composer", "text"), "Dear Ben");
}

TEST(Lock, TheLockScreenTakesTheKeyboardFromMenusAndDialogs) {
    Account account;
    account.set_pin(pin);
    account.open();
    account.unlock(pin);
    Stage stage = account.show();
    // Locking must take the keyboard from a menu, a dialog, and a dialog that Qt draws.
    for (const QString& opener :
         {QString("auto-lock"), QString("delete-account"), "set-photo-" + account.app().account()}) {
        account.home().openPage(Home::Settings);
        stage.click(opener);
        account.shell().lock();
        stage.hand().type(pin);
        stage.wait_until([&] { return account.shell().home() != nullptr; });
        ASSERT_TRUE(account.shell().home()) << opener.toStdString();
    }
}

TEST(Lock, NeedsAPin) {
    Account account;
    account.open();
    account.shell().lock();
    EXPECT_TRUE(account.shell().home());
}

/// Opens a new secret account, which has no name yet.
void open_secret_account(Account& account) {
    account.set_pin(pin);
    account.add_secret_account(secret_pin, pin);
    account.open();
    account.unlock(secret_pin);
}

TEST(SecretAccount, CanBeUsedBesideTheMainOne) {
    Account account;
    const auto chat = account.add_chat({.name = "Ben"});
    open_secret_account(account);
    Stage stage = account.show();
    EXPECT_TRUE(stage.shows("name")) << "it is new";
    operations::set_name(account.app().messenger(), "Eve").wait().value();
    stage.wait_until([&] { return account.app().my_name() == "Eve"; });

    account.shell().show_account(false);
    EXPECT_EQ(account.app().my_name(), "Ada");
    stage.picture("tabs");
    account.home().openChat(QString::fromStdString(chat));
    stage.hand().type("Hello");
    stage.click("account-1");
    EXPECT_EQ(account.app().my_name(), "Eve");
    EXPECT_TRUE(account.shell().main_home()->app()->draft(QString::fromStdString(chat)) == "Hello");
    EXPECT_FALSE(account.shell().main_home()->watched());

    // The log is stored with the main account, so the messenger logs nothing while the secret account is
    // open.
    const auto is_logged = [] { return log::sink().wants(log::Level::Error, "velmo_messenger"); };
    EXPECT_FALSE(is_logged());
    account.shell().lock();
    stage.wait_until([&] { return open_files(account.folder()).empty() && is_logged(); });
    account.unlock(pin);
    EXPECT_EQ(account.app().my_name(), "Ada");
    EXPECT_FALSE(stage.shows("account"));
    EXPECT_THAT(open_files(account.folder() / "secret"), IsEmpty());
}

TEST(SecretAccount, IsNotErasedWhileItIsOpen) {
    Account account;
    open_secret_account(account);
    Stage stage = account.show();
    stage.hand().type("Eve");
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.shows("new"); });

    for (const bool secret : {true, false}) {
        account.shell().show_account(secret);
        for (const auto& [button, notice] :
             {std::pair("pin-off", "Open velmo with your main PIN to turn it off"),
              std::pair("secret-account", "Open velmo with your main PIN to replace it")}) {
            account.home().openPage(Home::Settings);
            stage.click(button);
            stage.wait_until([&] { return stage.shows("settings-notice"); });
            EXPECT_EQ(stage.value("settings-notice", "text"), notice);
            EXPECT_FALSE(stage.shows("pin-page"));
            account.home().closePage();
        }
    }
}

TEST(SecretAccount, LeavesNoFilesWhereTheUserDidNotSay) {
    Account account;
    open_secret_account(account);
    Stage stage = account.show();
    stage.window().resize(1000, 2200);
    stage.hand().type("Eve");
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.shows("new"); });
    auto& messenger = account.app().messenger();
    const auto downloads = account.folder() / "Downloads";
    operations::use_downloads_folder(messenger, downloads);
    const auto chat = account.add_chat({.name = "Ben"});
    messenger.state().emit(events::ConversationChanged{chat});
    stage.wait_until([&] { return account.app().chat(chat) != nullptr; });

    // Settings that have no effect in a secret account are hidden.
    account.home().openPage(Home::Settings);
    stage.wait_until([&] { return stage.shows("own-name"); });
    for (const char* setting : {"notify-preview-1", "save-received", "downloads-change"})
        EXPECT_FALSE(stage.shows(setting)) << setting;
    account.home().openChat(QString::fromStdString(chat));
    account.home().openPage(Home::Info);
    stage.wait_until([&] { return stage.shows("alias"); });
    for (const char* setting : {"save-their-files", "their-folder"})
        EXPECT_FALSE(stage.shows(setting)) << setting;

    // The file is a program. velmo doesn't run it, so the test opens nothing outside the window.
    operations::send_file(messenger, chat, {.content = Bytes(10), .name = "run.sh"}).wait().value();
    const auto file = views::message_page(messenger, chat, 1).value().at(0).file->id;
    stage.wait_until([&] { return views::file(messenger, file)->file.state == FileState::Complete; });
    FileActions actions;
    actions.set_app(&account.app());
    QUrl suggestion;
    QString program;
    QObject::connect(&actions, &FileActions::placeWanted, [&](const QUrl& place) { suggestion = place; });
    QObject::connect(&actions, &FileActions::programFound, [&](const QString& name) { program = name; });
    actions.open(file);
    stage.wait_until([&] { return !suggestion.isEmpty(); });
    EXPECT_EQ(suggestion.toLocalFile().toStdString(), downloads / "run.sh");
    EXPECT_TRUE(std::filesystem::is_empty(downloads)) << "not even a folder with a name";
    actions.saveTo(QUrl::fromLocalFile(QString::fromStdString(downloads / "kept.sh")));
    stage.wait_until([&] { return program == "kept.sh"; });

    suggestion.clear();
    program.clear();
    actions.open(file); // the place where it was saved is known now
    stage.wait_until([&] { return program == "kept.sh"; });
    EXPECT_TRUE(suggestion.isEmpty());

    CallChat texts(account.app(), false);
    CallFile kept{.id = "1", .peer = "p", .name = "plan.txt", .mime = "", .size = 10, .complete = true};
    kept.saved_as = account.folder() / "elsewhere" / "plan.txt";
    texts.show({{"call-1", "1", "p", "plan.txt", "1", 0, false}}, {kept});
    EXPECT_EQ(texts.rows().at(0).status, "10 bytes · in elsewhere");
}

TEST(PinForm, ChangesTheLock) {
    struct Case {
        PinForm::Mode mode;
        const char* current;
        const char* pin;
        const char* said;
        bool done = false;
    };
    const Case cases[] = {
        {PinForm::Secret, pin, secret_pin, "Set a PIN for your account first."},
        {PinForm::Set, "", pin, "PIN saved.", true},
        {PinForm::Set, "", pin, "Couldn't set the PIN"},
        {PinForm::Change, "000000", "111111", "Current PIN is wrong"},
        {PinForm::Secret, "000000", secret_pin, "Your main PIN is wrong"},
        {PinForm::Secret, pin, pin, "The secret PIN must be different from your main PIN"},
        {PinForm::Secret, pin, secret_pin, "Done. Lock the app and enter that PIN to open it.", true},
        {PinForm::Change, pin, secret_pin, "Choose a different PIN"},
        {PinForm::Fingerprint, "000000", "", "Current PIN is wrong"},
        {PinForm::TurnOff, "000000", "", "Current PIN is wrong"},
        {PinForm::TurnOff, " 135790 ", "", "PIN turned off.", true},
        {PinForm::TurnOff, pin, "", "Couldn't turn the PIN off"},
    };
    Account account;
    account.open();
    for (const auto& [mode, current, new_pin, said, done] : cases) {
        PinForm form;
        form.setProperty("lock", QVariant::fromValue(&account.shell().locks()));
        form.setProperty("mode", mode);
        QString told;
        QObject::connect(&form, &PinForm::done, [&](const QString& text) { told = text; });
        form.current()->type(current);
        form.pin()->type(new_pin);
        form.repeated()->type(new_pin);
        EXPECT_TRUE(form.ready());
        form.save();
        while (form.busy())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        EXPECT_EQ(done ? told : form.message(), said);
        EXPECT_EQ(told.isEmpty(), !done) << said;
    }
}

TEST(PinForm, ChangesTheLockAlsoWhenItIsClosed) {
    Account account;
    account.open();
    Stage stage = account.show();
    stage.click("settings");
    stage.click("pin-set");
    stage.hand().type(pin);
    stage.hand().press_key(Qt::Key_Tab);
    stage.hand().type(pin);
    stage.click("pin-save");
    stage.click("pin-cancel");
    EXPECT_FALSE(stage.shows("pin-off"));
    stage.wait_until([&] { return stage.shows("pin-off"); });
}

TEST(PinForm, IsFilledByKeysAndTellsNobodyThePin) {
    Account account;
    account.open();
    Stage stage = account.show();
    stage.click("settings");
    stage.click("pin-set");
    EXPECT_EQ(stage.focus(), "pin-new-input");
    stage.expect_accessible();
    stage.hand().type("13579");
    stage.hand().press_key(Qt::Key_Tab);
    stage.hand().type(pin);
    EXPECT_FALSE(stage.element("pin-save").isEnabled());
    stage.hand().press_key(Qt::Key_Return);
    stage.hand().press_key(Qt::Key_Backtab, Qt::ShiftModifier);
    stage.hand().type(pin);
    stage.picture("pin-form");

    auto* field = QAccessible::queryAccessibleInterface(&stage.element("pin-new-input"));
    ASSERT_TRUE(field);
    EXPECT_TRUE(field->state().passwordEdit);
    for (const auto kind : {QAccessible::Name, QAccessible::Description, QAccessible::Value})
        EXPECT_FALSE(field->text(kind).contains("135")) << int(kind);
    if (auto* text = field->textInterface())
        EXPECT_EQ(text->text(0, 6), "");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    stage.hand().press_key(Qt::Key_Delete);
    stage.hand().press_key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(QQmlProperty::read(&stage.element("pin-new"), "typed.length"), 0);

    stage.hand().type("&\"'(-_"); // French keyboards need Shift for digits
    EXPECT_EQ(QQmlProperty::read(&stage.element("pin-new"), "typed.length"), 0);
    EXPECT_EQ(stage.value("pin-message", "text"), "Use 6 digits");
    stage.hand().type("۱۳۵۷۹۰"); // the same PIN as Persian keyboards type it
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.shows("settings-notice"); });
    EXPECT_EQ(stage.value("settings-notice", "text"), "PIN saved.");
    EXPECT_TRUE(stage.shows("pin-off"));
    const auto& notice = stage.element("settings-notice");
    stage.wait_until(
        [&] { return notice.mapRectToScene(notice.boundingRect()).bottom() <= stage.window().height(); });
}

/// Every message arrives exactly once, however often one of the two users locks velmo meanwhile.
TEST(Lock, LosesAndRepeatsNoMessage) {
    const TemporaryFolder folder;
    const auto server = Server::start({.data = folder.path()}).value();
    Account ada("Ada", server->url());
    User ben(server->url());
    ASSERT_TRUE(operations::set_name(ben, "Ben").wait());
    ben->start();
    ada.open();
    const auto ada_now = [&]() -> Messenger& { return ada.app().messenger(); };
    ASSERT_TRUE(operations::add_contact(ben, views::own_contact_link(ada_now()).value()).wait());
    ASSERT_TRUE(eventually([&] { return views::person(ada_now(), ben.account()).has_value(); }));
    ASSERT_TRUE(operations::accept_request(ada_now(), ben.account()).wait());
    const auto chat = operations::direct_chat(ada_now(), ben.account()).wait().value();
    ASSERT_TRUE(
        eventually([&] { return operations::direct_chat(ben, ada_now().account()).wait().has_value(); }));
    ada.close();
    ada.set_pin(pin);
    ada.open();

    std::mt19937 dice(17);
    std::vector<std::string> written;
    for (int round = 0; round < 12; ++round) {
        ada.unlock(pin);
        ASSERT_TRUE(ada.shell().home());
        for (unsigned texts = dice() % 8; texts > 0; --texts) {
            Messenger& writer = dice() % 2 ? ada_now() : ben.messenger();
            const auto text = written.emplace_back(std::to_string(written.size()));
            ASSERT_TRUE(operations::send_text(writer, chat, {.text = text}).wait());
            std::this_thread::sleep_for(std::chrono::milliseconds(dice() % 20));
        }
        ada.shell().lock();
        QCoreApplication::processEvents();
        if (dice() % 2)
            ASSERT_TRUE(
                operations::send_text(ben, chat,
                                      {.text = written.emplace_back("while locked " + std::to_string(round))})
                    .wait());
    }
    ada.unlock(pin);
    std::ranges::sort(written);
    for (Messenger* reader : {&ada_now(), &ben.messenger()}) {
        std::vector<std::string> texts;
        const auto is_complete = [&] {
            texts.clear();
            for (const auto& message : views::message_page(*reader, chat, 1000).value())
                if (message.text)
                    texts.push_back(*message.text);
            std::ranges::sort(texts);
            return texts.size() >= written.size();
        };
        EXPECT_TRUE(eventually(is_complete));
        EXPECT_EQ(texts, written);
    }
}

} // namespace velmo
