#include "messenger/chats.h"
#include "messenger/records/conversations.h"
#include "messenger/tests/view_test.h"

namespace velmo {
namespace {

struct PreviewTest : ViewTest {
    std::optional<std::string> preview() {
        change([](sqlite::Connection& db) { return conversations::update_preview(db, chat); });
        return views::chat_entry(ada.messenger(), chat)->preview;
    }
};

TEST_F(PreviewTest, IsOfTheNewestMessageThatHasOne) {
    EXPECT_EQ(preview(), std::nullopt);
    store(text("b", 2, "newest"), text("a", 2, "same time"), text("c", 1, "older"));
    change([](sqlite::Connection& db) { return conversations::add_system_message(db, chat, "You left"); });
    EXPECT_EQ(preview(), "newest");
    run("DELETE FROM message WHERE type = 'text'");
    EXPECT_EQ(preview(), std::nullopt);
}

TEST_F(PreviewTest, SaysWhatAMessageIs) {
    auto file = [](std::string kind, std::optional<std::string> emoji = {}) {
        return FileRow{.id = "f",
                       .name = "plan.pdf",
                       .mime = "",
                       .kind = std::move(kind),
                       .sha256 = "",
                       .state = "remote",
                       .sticker_emoji = std::move(emoji)};
    };
    std::string long_text;
    for (int i = 0; i < 200; ++i)
        long_text += "é";
    struct Case {
        std::string type, text;
        std::optional<FileRow> file;
        std::string shown;
    };
    for (const auto& [type, words, file, shown] : std::initializer_list<Case>{
             {"text", "Hello\nBen", {}, "Hello\nBen"},
             {"text", long_text, {}, long_text.substr(0, 240)},
             {"poll", "Tea?", {}, "📊 Tea?"},
             {"poll", long_text, {}, "📊 " + long_text.substr(0, 232)},
             {"file", "caption", {}, "File"},
             {"file", "caption", file("file"), "plan.pdf"},
             {"file", "", file("image"), "Photo"},
             {"file", "", file("voice"), "Voice note"},
             {"file", "", file("round"), "Video message"},
             {"file", "", file("sticker"), "Sticker"},
             {"file", "", file("sticker", "👍"), "👍 Sticker"},
         }) {
        run("DELETE FROM file");
        if (file)
            store(*file);
        store(with(text("m", 1, words), [&](auto& row) {
            row.type = type;
            row.file_id = "f";
        }));
        EXPECT_EQ(preview(), shown);
    }
}

} // namespace
} // namespace velmo
