#include "app/home/alerts.h"

#include "app/calls/call_stage.h"
#include "app/calls/calls.h"
#include "app/calls/running_call.h"
#include "app/tests/test_account.h"
#include "core/try.h"
#include "messenger/engine/state.h"
#include "platform/sound/player.h"

#include <QCoreApplication>

#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;

/// Answers only when a test says so.
struct SilentDesktop : Notifications {
    void show(const Notification&) override {}
};

struct AlertsTest : testing::Test {
    Account account;
    SilentDesktop desktop;
    std::unique_ptr<Alerts> alerts;
    std::vector<std::string> shown;

    void SetUp() override {
        account.add_chat({.name = "Bob", .unread = 1});
        account.add_chat({.name = "Eve", .unread = 1, .muted = true});
        account.add_person("Zoë", ContactState::Request);
        account.open();
        alerts = std::make_unique<Alerts>(account.home(), desktop);
        QObject::connect(alerts.get(), &Alerts::shown,
                         [this](const QString& place, const QString&, const QString& body) {
                             shown.push_back((place + ' ' + body).toStdString());
                         });
    }
    void receive(const std::string& body, const std::string& chat, bool request = false, bool quiet = false) {
        events::MessageArrived message{};
        message.open = chat;
        message.message = body;
        message.body = body;
        message.request = request;
        message.do_not_disturb = quiet;
        Q_EMIT account.app().messageArrived(message);
    }
    void click(const QString& tag) { Q_EMIT desktop.activated(tag, {}, "token"); }
};

} // namespace

TEST_F(AlertsTest, ChimeOnceForSeveralAtATime) {
    std::vector<std::string> heard;
    sound_player().play_silently([&](const std::string& what) { heard.push_back(what); });
    receive("muted", "chat-2");
    EXPECT_THAT(heard, ElementsAre());
    receive("one", "chat-1");
    receive("two", "chat-1");
    sound_player().play_silently({});
    EXPECT_THAT(heard, ElementsAre("message"));
}

TEST_F(AlertsTest, ComeWhenTheUserLooksElsewhere) {
    receive("one", "chat-1");
    receive("muted", "chat-2");
    receive("quiet", "chat-1", false, true);
    receive("asks", "", true);
    account.home().openChat("chat-1");
    receive("behind another window", "chat-1");
    account.home().set_watched(true);
    receive("seen", "chat-1");
    account.home().openPicture("picture");
    receive("under a picture", "chat-1");
    account.home().closePicture();
    account.home().openPage(Home::Settings);
    receive("under a page", "chat-1");
    account.home().closePage();
    Calls& calls = *account.home().calls();
    Call call;
    call.id = "call-1";
    calls.show(call);
    calls.set_shown(true);
    receive("beside a call", "chat-1");
    calls.call()->stage()->set_expanded(true);
    receive("under a call", "chat-1");
    EXPECT_THAT(shown, ElementsAre("chat-1 one", "requests asks", "chat-1 behind another window",
                                   "chat-1 under a picture", "chat-1 under a page", "chat-1 under a call"));
}

TEST_F(AlertsTest, TellWhereAFileWasSaved) {
    QObject::connect(alerts.get(), &Alerts::saved_file_shown,
                     [this](const QString&, const QString& title, const QString& body) {
                         shown.push_back((title + ": " + body).toStdString());
                     });
    const auto save = [this](const std::string& chat, const std::string& path) {
        Q_EMIT account.app().happened(events::FileSaved{chat, "file-1", path});
    };
    save("chat-1", "/home/ada/Downloads/velmo-Ada/Bob/exe.\u202Egpj.exe");
    save("chat-2", "/a/muted.txt");
    save("chat-9", "/a/b.txt");
    account.home().openChat("chat-1");
    account.home().set_watched(true);
    save("chat-1", "/a/seen.txt");
    EXPECT_THAT(shown,
                ElementsAre("Bob: exe.gpj.exe · in Downloads › velmo-Ada › Bob", "velmo: b.txt · in a"));

    account.home().openPage(Home::Settings);
    click("saved|chat-1|file-1");
    EXPECT_EQ(account.home().visible_chat(), "chat-1");

    std::vector<std::string> wanted;
    QObject::connect(&account.home(), &Home::fileWanted, [&](const QString& file, bool in_folder) {
        wanted.push_back(file.toStdString() + (in_folder ? " in its folder" : ""));
    });
    Q_EMIT desktop.activated("saved|chat-1|file-1", "open", {});
    Q_EMIT desktop.activated("saved|chat-1|file-1", "show", {});
    EXPECT_THAT(wanted, ElementsAre("file-1", "file-1 in its folder"));
}

TEST_F(AlertsTest, AClickOpensTheirChat) {
    std::vector<QByteArray> followed;
    QObject::connect(alerts.get(), &Alerts::followed,
                     [&](const QByteArray& token) { followed.push_back(token); });
    receive("one", "chat-1");
    receive("asks", "", true);
    click("requests|asks");
    EXPECT_EQ(account.home().page(), Home::Requests);
    click("chat-1|one");
    EXPECT_EQ(account.home().visible_chat(), "chat-1");
    EXPECT_THAT(followed, ElementsAre("token", "token"));

    click("chat-9|of a deleted chat");
    EXPECT_THAT(followed, ElementsAre("token", "token"));
}

TEST_F(AlertsTest, StandInTheWindowWhereTheDesktopShowsNoneUnlessTheirChatDoes) {
    account.home().openChat("chat-1");
    receive("in the open chat", "chat-1");
    Q_EMIT desktop.not_shown("chat-1|in the open chat");
    EXPECT_EQ(account.home().notice(), "");
    receive("asks", "", true);
    Q_EMIT desktop.not_shown("requests|asks");
    EXPECT_EQ(account.home().notice(), ": asks");

    account.home().openPage(Home::Settings);
    receive("elsewhere", "chat-1");
    Q_EMIT desktop.not_shown("chat-1|elsewhere");
    EXPECT_EQ(account.home().notice(), ": elsewhere");
    account.home().closePage();
    EXPECT_EQ(account.home().notice(), "");
}

TEST_F(AlertsTest, AreTakenBackOnceTheUserHasSeenWhatTheyTell) {
    /// Whether an alert still stands. If the desktop can't show it, the window does, unless it has been taken
    /// back.
    const auto stands = [this](const QString& tag) {
        account.home().showNotice({});
        Q_EMIT desktop.not_shown(tag);
        return !account.home().notice().isEmpty();
    };
    const auto set_unread = [this](int unread) {
        account.write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(db.run("UPDATE conversation SET unread = ? WHERE id = 'chat-1'", unread));
            return {};
        });
        account.app().messenger().state().emit(events::ConversationChanged{"chat-1"});
        QCoreApplication::processEvents();
    };
    receive("message", "chat-1");
    set_unread(2);
    EXPECT_TRUE(stands("chat-1|message"));
    receive("message", "chat-1"); // the alert already shown in the window is forgotten
    set_unread(0);
    EXPECT_FALSE(stands("chat-1|message"));

    receive("reaction", "chat-1");
    set_unread(0);
    EXPECT_TRUE(stands("chat-1|reaction")) << "nothing was unread, so nobody has read it";
    receive("reaction", "chat-1");
    account.home().openChat("chat-1");
    account.home().set_watched(true);
    account.home().openPage(Home::Settings);
    EXPECT_FALSE(stands("chat-1|reaction"));

    receive("reaction", "chat-1");
    set_unread(1);
    set_unread(0);
    EXPECT_FALSE(stands("chat-1|reaction")) << "read on another device";

    receive("closed", "chat-1");
    Q_EMIT desktop.closed("chat-1|closed");
    EXPECT_FALSE(stands("chat-1|closed"));

    account.write([](sqlite::Connection& db) {
        return db.execute("INSERT INTO message(id, conv, author, ts, type, status) "
                          "VALUES ('regretted', 'chat-1', 'Bob', 1, 'text', 'received')");
    });
    receive("regretted", "chat-1");
    set_unread(2);
    account.write([](sqlite::Connection& db) { return db.execute("DELETE FROM message"); });
    set_unread(1);
    EXPECT_FALSE(stands("chat-1|regretted")) << "deleted for everyone";

    receive("oldest", "chat-1");
    for (int number = 1; number <= 100; ++number)
        receive(std::to_string(number), "chat-1");
    EXPECT_FALSE(stands("chat-1|oldest"));
    EXPECT_TRUE(stands("chat-1|1"));
}

TEST_F(AlertsTest, OfferToCallBack) {
    const auto miss = [this](const std::string& chat, bool busy) {
        Q_EMIT account.app().happened(events::MissedCall{"call", chat, "person-1", false, busy});
    };
    miss("chat-1", true);
    std::vector<QByteArray> followed;
    QObject::connect(alerts.get(), &Alerts::followed,
                     [&](const QByteArray& token) { followed.push_back(token); });
    account.home().openPage(Home::Settings);
    Q_EMIT desktop.activated("missed|chat-1", {}, "token");
    EXPECT_EQ(account.home().visible_chat(), "chat-1");
    Q_EMIT desktop.activated("missed|chat-9", "call-back", "of a deleted chat");
    Q_EMIT desktop.activated("call|some", "decline", "stays where it is");
    EXPECT_THAT(followed, ElementsAre("token"));
}

} // namespace velmo
