#include "messenger/chats.h"
#include "messenger/tests/view_test.h"

namespace velmo {
namespace {

struct ChatViewsTest : ViewTest {
    std::vector<std::string> ids() {
        std::vector<std::string> ids;
        for (const auto& chat : views::chat_list(ada.messenger()).value())
            ids.push_back(chat.id);
        return ids;
    }
    ChatEntry entry(std::string_view id) { return views::chat_entry(ada.messenger(), id).value(); }

    static ConversationRow group(std::string id, std::int64_t last_ts = 0) {
        return ConversationRow::make(std::move(id), ChatKind::Group, std::nullopt, last_ts);
    }
};

TEST_F(ChatViewsTest, ListsTheLatestFirst) {
    store(group("g:b", 5), group("g:a", 5), group("g:new", 9),
          with(group("g:invited", 7), [](auto& row) { row.invite = true; }),
          with(group("g:left", 1), [](auto& row) { row.left = true; }));
    EXPECT_EQ(ids(), (std::vector<std::string>{"g:new", "g:a", "g:b", "g:left", std::string(chat)}));
    EXPECT_EQ(entry("g:invited").id, "g:invited");
    EXPECT_FALSE(views::chat_entry(ada.messenger(), "g:unknown"));

    run("ALTER TABLE contact RENAME TO gone");
    EXPECT_FALSE(views::chat_list(ada.messenger()));
}

TEST_F(ChatViewsTest, EveryChatHasATitle) {
    struct Case {
        std::string id;
        ChatKind kind;
        std::optional<std::string> title, peer;
        std::string shown;
    };
    const std::vector<Case> cases{
        {"1", ChatKind::Group, "Hiking", {}, "Hiking"},
        {"2", ChatKind::Group, "", "ben", "Group"},
        {"3", ChatKind::Group, {}, {}, "Group"},
        {"4", ChatKind::Direct, "ignored", "ben", "Ben"},
        {"5", ChatKind::Secret, {}, "ben", "Ben"},
        {"6", ChatKind::Direct, "ignored", "nobody", "Unknown"},
        {"7", ChatKind::Direct, {}, {}, "Unknown"},
    };
    for (const auto& [id, kind, title, peer, shown] : cases) {
        auto row = ConversationRow::make(id, kind, peer, 0);
        row.title = title;
        store(row);
        EXPECT_EQ(entry(id).title, shown) << id;
    }
    EXPECT_EQ(entry("5").kind, ChatKind::Secret);
}

TEST_F(ChatViewsTest, CountsUnreadMentions) {
    store(group("g:a"), with(group("g:b"), [](auto& row) { row.unread = 4; }));
    auto mention = [](std::string id, MessageStatus status, bool mentions_me) {
        return with(text(std::move(id), 1), [&](auto& row) {
            row.conv = "g:b";
            row.status = status;
            row.mentions_me = mentions_me;
        });
    };
    store(mention("1", MessageStatus::Received, true), mention("2", MessageStatus::Received, true),
          mention("3", MessageStatus::Received, false), mention("4", MessageStatus::Seen, true));
    EXPECT_EQ(entry("g:b").mentions, 2);
    EXPECT_EQ(entry("g:b").unread, 4);
    EXPECT_EQ(entry("g:a").mentions, 0);
}

TEST_F(ChatViewsTest, ShowsWhoIsOnline) {
    EXPECT_FALSE(entry(chat).online);
    ada->state().presence.watch({"ben"});
    ada->state().presence.come("ben");
    EXPECT_TRUE(entry(chat).online);
}

} // namespace
} // namespace velmo
