#include "messenger/search.h"

#include "messenger/tests/view_test.h"

namespace velmo {
namespace {

using Ids = std::vector<std::string>;

struct SearchTest : ViewTest {
    static MessageRow in(std::string conversation, MessageRow row) {
        row.conv = std::move(conversation);
        return row;
    }
    Ids search(std::string text, std::optional<std::string> conversation = {}, std::size_t count = 100,
               std::optional<MessageCursor> before = {}) {
        Ids ids;
        for (const auto& message : views::search(ada.messenger(), std::move(text), std::move(conversation),
                                                 count, std::move(before))
                                       .wait()
                                       .value())
            ids.push_back(message.id);
        return ids;
    }
};

TEST_F(SearchTest, WordsAreTakenAsTyped) {
    store(text("1", 1, "Rock'n'Roll in Köln"), text("2", 2, "rolling stones, NOT moss"),
          text("3", 3, "body: near miss"), text("4", 4, "今晚一起去看电影吧，我买了iPad"),
          text("5", 5, "วันนี้อากาศดีมาก"), text("6", 6, "明日カフェで会いましょう"),
          text("7", 7, "شكرًا أحمد IŞIK ΟΔΟΣ ﾃｽﾄ"), text("8", 8, "यह अच्छा है"), text("9", 9, "हम गए 김밥"));
    struct Case {
        std::string text;
        Ids found;
    };
    for (const auto& [text, found] : std::initializer_list<Case>{
             {"rol", {"2", "1"}},
             {"rock'n'roll", {"1"}},
             {"koln ROCK", {"1"}},
             {"\"rock", {"1"}},
             {"roll* -stones", {"2"}},
             {"rolling NOT moss", {"2"}},
             {"rock OR moss", {}},
             {"body:near", {"3"}},
             {"NEAR(miss body)", {"3"}},
             {"ock", {}},
             {"电影", {"4"}},
             {"电影 今晚 ipad", {"4"}},
             {"电影 明天", {}},
             {"了ipad", {"4"}},
             {"อากาศ", {"5"}},
             {"フェ", {"6"}},
             {"ipad", {"4"}},
             {"شكرا احمد ışık οδος テスト", {"7"}},
             {"है", {"8"}},
             {"ह", {"9", "8"}},
             {"김밥", {"9"}},
             {"\" * ( 👍", {}},
             {"", {}},
         })
        EXPECT_EQ(search(text), found) << text;
}

TEST_F(SearchTest, SecretChatsAreSearchedOnTheirOwnOnly) {
    store(text("open", 1), in("s:1", text("secret", 2)), in("s:2", text("another", 3)));
    EXPECT_EQ(search("hello"), Ids{"open"});
    EXPECT_EQ(search("hello", "s:1"), Ids{"secret"});
    EXPECT_EQ(search("hello", std::string(chat)), Ids{"open"});
}

/// Few and many hits are found in different ways.
TEST_F(SearchTest, PagesFollowEachOtherHoweverManyAreFound) {
    change([](sqlite::Connection& db) -> Result<> {
        for (int i = 0; i < 2100; ++i)
            TRY(in(i % 2 ? "g:1" : "g:2", text(fmt::format("{:04}", i), i / 4, i < 8 ? "few many" : "many"))
                    .insert(db));
        return {};
    });
    for (const auto* word : {"few", "many"}) {
        EXPECT_EQ(search(word, {}, 3, MessageCursor{1, "0006"}), (Ids{"0005", "0004", "0003"})) << word;
        EXPECT_EQ(search(word, "g:1", 3, MessageCursor{1, "0007"}), (Ids{"0005", "0003", "0001"})) << word;
    }
    EXPECT_EQ(search("many", {}, 2), (Ids{"2099", "2098"}));

    const auto places = views::find_in_chat(ada.messenger(), "many", "g:1").wait().value();
    ASSERT_EQ(places.size(), 1050);
    EXPECT_EQ(places.front(), (MessageCursor{524, "2099"}));
    EXPECT_EQ(places.back(), (MessageCursor{0, "0001"}));
}

} // namespace
} // namespace velmo
