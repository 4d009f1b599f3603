#include "app/tests/meeting.h"

#include "app/home/chat_rows.h"
#include "messenger/chats.h"
#include "messenger/messages.h"

namespace velmo {
namespace {

struct MeetingInSidebar : Meeting {
    std::vector<std::string> alerts;

    void SetUp() override {
        Meeting::SetUp();
        QObject::connect(&ada.shell(), &Shell::notified,
                         [this](const QString&, const QString& title, const QString& body) {
                             alerts.push_back((title + " | " + body).toStdString());
                         });
        ben_asks();
    }
    /// The line below the name in the first row of the chat list.
    QString line() {
        const auto& rows = ada.home().chat_rows()->rows();
        return rows.empty() ? QString() : rows.front().line;
    }
};

} // namespace

TEST_F(MeetingInSidebar, ShowsInTheListOfChatsAndInNotifications) {
    Stage stage = show();
    stage.wait_until([&] { return stage.shows("requests-row"); });
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_EQ(alerts[0], "Ben | Wants to add you as a contact");

    operations::accept_request(ada.app().messenger(), ben.account());
    stage.wait_until([&] { return !stage.shows("requests-row") && !ada.app().chats().empty(); });
    stage.wait_until([&] { return ada.app().chats().front().online && ben_is_accepted(); });

    const auto ada_is_known = [&] { return operations::direct_chat(ben, ada_account()).wait().has_value(); };
    ASSERT_TRUE(eventually(ada_is_known));
    const auto bens_chat = operations::direct_chat(ben, ada_account()).wait().value();
    operations::send_typing(ben, bens_chat);
    stage.wait_until([&] { return line() == "typing…"; });
    ASSERT_TRUE(operations::send_text(ben, bens_chat, {.text = "See you\nat eight"}).wait());
    stage.wait_until([&] { return line() == "See you at eight"; });
    EXPECT_EQ(ada.home().title(), "velmo (1)");
    stage.wait_until([&] { return alerts.size() > 1; });
    ASSERT_EQ(alerts.size(), 2);
    EXPECT_EQ(alerts[1], "Ben | See you\nat eight");
    stage.picture("meeting");
    stage.expect_accessible();
}

} // namespace velmo
