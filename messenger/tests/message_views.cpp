#include "messenger/messages.h"
#include "messenger/tests/view_test.h"

namespace velmo {
namespace {

using Ids = std::vector<std::string>;

struct MessageViewsTest : ViewTest {
    static Ids ids(const Result<std::vector<MessageEntry>>& page) {
        Ids ids;
        for (const auto& message : page.value())
            ids.push_back(message.id);
        return ids;
    }
    Ids page(std::size_t count, const std::optional<MessageCursor>& before = {}) {
        return ids(views::message_page(ada.messenger(), chat, count, before));
    }
    Ids after(const MessageCursor& after, std::size_t count) {
        return ids(views::messages_after(ada.messenger(), chat, after, count));
    }
    MessageEntry entry(std::string_view id) { return views::message(ada.messenger(), id).value(); }
};

TEST_F(MessageViewsTest, PagesAreCutByTimeAndId) {
    store(text("d", 2), text("b", 2), text("c", 2), text("a", 3), text("e", 1),
          with(text("x", 2), [](auto& row) { row.conv = "g:other"; }));

    EXPECT_EQ(page(10), (Ids{"e", "b", "c", "d", "a"}));
    EXPECT_EQ(page(2), (Ids{"d", "a"}));
    EXPECT_EQ(page(2, MessageCursor{2, "d"}), (Ids{"b", "c"}));
    EXPECT_EQ(page(2, MessageCursor{2, "b"}), (Ids{"e"}));
    EXPECT_EQ(page(2, MessageCursor{1, "e"}), Ids());
    // Only the position counts, whether or not a message is still there.
    EXPECT_EQ(page(2, MessageCursor{2, "cc"}), (Ids{"b", "c"}));

    EXPECT_EQ(after({1, "e"}, 2), (Ids{"b", "c"}));
    EXPECT_EQ(after({2, "c"}, 9), (Ids{"d", "a"}));
    EXPECT_EQ(after({3, "a"}, 9), Ids());
}

TEST_F(MessageViewsTest, TellsWhoseAMessageIsAndWhatBecameOfIt) {
    store(text("theirs", 1), with(text("mine", 2), [](auto& row) {
              row.author = "";
              row.status = MessageStatus::Failed;
              row.error = "too big";
              row.edited_at = 5;
          }));
    run("INSERT INTO meta VALUES ('name', CAST('Ada' AS BLOB))");

    const auto theirs = entry("theirs");
    EXPECT_EQ(std::tie(theirs.mine, theirs.author, theirs.author_name), std::tuple(false, "ben", "Ben"));
    const auto mine = entry("mine");
    EXPECT_EQ(std::tie(mine.mine, mine.author, mine.author_name), std::tuple(true, ada.account(), "Ada"));
    EXPECT_EQ(mine.status, MessageStatus::Failed);
    EXPECT_EQ(mine.error, "too big");
    EXPECT_EQ(mine.edited_at, 5);
    EXPECT_EQ(views::message(ada.messenger(), "unknown").has_value(), false);

    using enum MessageStatus;
    for (const auto& [word, status] :
         std::initializer_list<std::pair<const char*, MessageStatus>>{{"queued", Queued},
                                                                      {"sent", Sent},
                                                                      {"delivered", Delivered},
                                                                      {"read", Read},
                                                                      {"received", Received},
                                                                      {"from a later version", Received},
                                                                      {"seen", Seen},
                                                                      {"history", Seen}}) {
        store(with(text("theirs", 1), [&](auto& row) { row.status = Word<MessageStatus>(word); }));
        EXPECT_EQ(entry("theirs").status, status) << word;
    }
}

TEST_F(MessageViewsTest, GroupsReactionsByEmoji) {
    store(text("one", 1), text("two", 2));
    store(ReactionRow{{}, "one", "ben", "👍"}, ReactionRow{{}, "one", "", "❤"},
          ReactionRow{{}, "one", "", "👍"}, ReactionRow{{}, "two", "ben", "👍"});

    const auto page = views::message_page(ada.messenger(), chat, 10).value();
    const auto& one = page[0].reactions;
    ASSERT_EQ(one.size(), 2);
    EXPECT_EQ(one[0].emoji, "❤");
    EXPECT_EQ(one[0].authors, Ids{ada.account()});
    EXPECT_EQ(one[1].emoji, "👍");
    EXPECT_EQ(one[1].authors, (Ids{"ben", ada.account()}));
    EXPECT_TRUE(one[1].mine);
    ASSERT_EQ(page[1].reactions.size(), 1);
    EXPECT_FALSE(page[1].reactions[0].mine);
}

TEST_F(MessageViewsTest, QuotesTheAnsweredMessageOfTheSameChat) {
    store(text("question", 1, "Tea?"), with(text("elsewhere", 1), [](auto& row) { row.conv = "g:other"; }));
    auto answer = [](std::string to) {
        return with(text("to " + to, 2), [&](auto& row) { row.reply_to = to; });
    };
    store(answer("question"), answer("elsewhere"), answer("deleted"));

    const auto reply = entry("to question").reply.value();
    EXPECT_EQ(std::tie(reply.id, reply.author_name, reply.text, reply.missing),
              std::tuple("question", "Ben", "Tea?", false));
    for (const auto* gone : {"elsewhere", "deleted"}) {
        const auto missing = entry(std::string("to ") + gone).reply.value();
        EXPECT_EQ(std::tie(missing.id, missing.author_name, missing.text, missing.missing),
                  std::tuple(gone, "", std::nullopt, true));
    }
}

TEST_F(MessageViewsTest, ShowsFiles) {
    FileRow file{.id = "f",
                 .name = "cat.webp",
                 .mime = "image/webp",
                 .size = 7,
                 .kind = FileKind::Sticker,
                 .sha256 = "s",
                 .thumb = Bytes{1},
                 .state = FileState::Complete,
                 .sticker_set = "cats"};
    store(file, with(text("m", 1), [](auto& row) {
              row.type = MessageKind::File;
              row.file_id = "f";
          }));
    auto shown = entry("m").file.value();
    EXPECT_EQ(std::tie(shown.id, shown.name, shown.size, shown.state, shown.thumb),
              std::tuple("f", "cat.webp", 7, FileState::Complete, Bytes{1}));
    EXPECT_FALSE(shown.sticker); // only half of what a sticker needs

    file.sticker_title = "Cats";
    store(file);
    EXPECT_EQ(entry("m").file->sticker->title, "Cats");
    run("DELETE FROM file");
    EXPECT_FALSE(entry("m").file);
}

TEST_F(MessageViewsTest, TellsWhoHasAnOwnMessage) {
    auto own = [](std::string id, std::string_view conversation) {
        return with(text(std::move(id), 1), [&](auto& row) {
            row.author = "";
            row.conv = conversation;
        });
    };
    using People = std::vector<std::pair<std::string, std::optional<std::int64_t>>>;
    auto people = [](const std::vector<MessageReceipts::Person>& list) {
        People people;
        for (const auto& person : list)
            people.emplace_back(person.name, person.ts);
        return people;
    };
    store(text("theirs", 1), own("mine", chat));
    EXPECT_FALSE(views::message_receipts(ada.messenger(), "theirs"));
    EXPECT_EQ(people(views::message_receipts(ada.messenger(), "mine")->waiting), (People{{"Ben", {}}}));
    store(ReceiptRow{.msg = "mine", .account = "ben", .state = MessageStatus::Read, .ts = 9});
    EXPECT_EQ(people(views::message_receipts(ada.messenger(), "mine")->read), (People{{"Ben", 9}}));

    // In a group, the owner comes first, then the admins; people who have left aren't shown.
    store(ConversationRow::make("g:1", ChatKind::Group, std::nullopt, 1), own("to all", "g:1"));
    run("INSERT INTO member (conv, account, ik, name, role) VALUES ('g:1', 'carl', x'00', 'Carl', NULL), "
        "('g:1', 'ben', x'00', 'other', NULL), ('g:1', 'adam', x'00', 'adam', 'admin'), "
        "('g:1', 'zoe', x'00', 'Zoe', 'owner'), ('g:1', 'quiet', x'00', NULL, NULL)");
    store(ReceiptRow{.msg = "to all", .account = "adam", .state = MessageStatus::Delivered, .ts = 3},
          ReceiptRow{.msg = "to all", .account = "gone", .state = MessageStatus::Read, .ts = 3});
    const auto receipts = views::message_receipts(ada.messenger(), "to all").value();
    EXPECT_EQ(people(receipts.read), People());
    EXPECT_EQ(people(receipts.delivered), (People{{"adam", 3}}));
    EXPECT_EQ(people(receipts.waiting), (People{{"Zoe", {}}, {"Ben", {}}, {"Carl", {}}, {"Someone", {}}}));
}

TEST_F(MessageViewsTest, AFailedReadIsNotAnEmptyPage) {
    run("ALTER TABLE reaction RENAME TO gone");
    store(text("one", 1));
    EXPECT_EQ(views::message_page(ada.messenger(), chat, 10).error().kind(), MessengerError::Store);
    EXPECT_FALSE(views::message(ada.messenger(), "one"));
}

} // namespace
} // namespace velmo
