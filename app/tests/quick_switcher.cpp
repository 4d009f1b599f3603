#include "app/home/quick_switcher.h"

#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "messenger/messages.h"

#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;

struct QuickSwitcherTest : testing::Test {
    Account account;

    QuickSwitcher& open() {
        account.open();
        account.home().toggleSwitcher();
        return *account.home().switcher();
    }
    static std::vector<std::string> rows(QuickSwitcher& switcher) {
        std::vector<std::string> texts;
        for (const SwitcherRow& row : static_cast<RowList<SwitcherRow>*>(switcher.rows())->rows())
            texts.push_back((row.heading + '|' + row.title + '|' + row.detail).toStdString());
        return texts;
    }
};

} // namespace

TEST_F(QuickSwitcherTest, BeginsWithTheLatestChats) {
    for (int i = 0; i < 12; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i)});
    QuickSwitcher& switcher = open();
    EXPECT_EQ(rows(switcher).size(), 8);
    EXPECT_EQ(rows(switcher)[0], "Recent|Contact 0|");
    switcher.move(-1);
    EXPECT_EQ(switcher.selected(), 7);
    switcher.move(1);
    EXPECT_EQ(switcher.selected(), 0);
    switcher.set_query("  ");
    EXPECT_EQ(rows(switcher).size(), 8);
}

TEST_F(QuickSwitcherTest, NothingBelowItReceivesClicksAndKeys) {
    account.add_chat({.name = "Anna"});
    open();
    Stage stage = account.show();
    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus().toStdString(), "qs-input");
    for (const auto button : {Qt::RightButton, Qt::LeftButton}) {
        stage.click("conv-chat-1", button);
        stage.wait_until([&] { return account.home().switcher() == nullptr; });
        EXPECT_FALSE(stage.shows("mute"));
        EXPECT_EQ(account.home().chat(), "");
        account.home().toggleSwitcher();
    }
}

TEST_F(QuickSwitcherTest, RanksNamesAndAddsMessages) {
    account.add_chat({.name = "Joan"});
    const auto chat = account.add_chat({.name = "Anna"});
    account.add_chat({.name = "Karl-Anne"});
    account.add_person("Zoë", ContactState::Active);
    account.add_person("Andy", ContactState::Blocked);
    Stage stage("Item {}");
    QuickSwitcher& switcher = open();
    switcher.set_query("an");
    EXPECT_THAT(rows(switcher), ElementsAre("|Anna|", "|Karl-Anne|", "|Joan|"));
    switcher.set_query("ZOE");
    EXPECT_THAT(rows(switcher), ElementsAre("|Zoë|Contact, no chat yet"));

    ASSERT_TRUE(operations::send_text(account.app().messenger(), chat, {.text = "The quick\n\nfox"}).wait());
    switcher.set_query("quick f");
    EXPECT_EQ(switcher.empty_text(), "") << "the messages are still being searched";
    stage.wait_until([&] { return !rows(switcher).empty(); });
    EXPECT_THAT(rows(switcher), ElementsAre("Messages|Anna|The quick fox"));
    switcher.chooseSelected();
    EXPECT_EQ(account.home().switcher(), nullptr);
    EXPECT_EQ(account.home().chat(), QString::fromStdString(chat));

    account.home().toggleSwitcher();
    account.home().switcher()->set_query("nobody");
    stage.wait_until([&] { return !account.home().switcher()->empty_text().isEmpty(); });
    EXPECT_EQ(account.home().switcher()->empty_text(), "No chat or contact called “nobody”");
}

} // namespace velmo
