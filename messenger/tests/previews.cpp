/*
 * Checks the line of text that a chat's entry shows for its newest message. Messages and files are
 * put straight into the store, then the preview is recomputed and read back through the view.
 */
#include "messenger/chats.h"
#include "messenger/records/conversations.h"
#include "messenger/tests/view_test.h"

namespace velmo {
namespace {

struct PreviewTest : ViewTest {
    // Stored messages don't count until update_preview has run, so each reading recomputes first.
    // The chat's entry must exist, as it is dereferenced unchecked.
    std::optional<std::string> preview() {
        change([](sqlite::Connection& db) { return conversations::update_preview(db, chat); });
        return views::chat_entry(ada.messenger(), chat)->preview;
    }
};

TEST_F(PreviewTest, IsOfTheNewestMessageThatHasOne) {
    EXPECT_EQ(preview(), std::nullopt);
    // "b" and "a" have the same time, and the greater id decides.
    store(text("b", 2, "newest"), text("a", 2, "same time"), text("c", 1, "older"));
    // The system message has no preview of its own: it neither hides "newest" nor fills in once
    // the texts are deleted.
    change([](sqlite::Connection& db) { return conversations::add_system_message(db, chat, "You left"); });
    EXPECT_EQ(preview(), "newest");
    run("DELETE FROM message WHERE type = 'text'");
    EXPECT_EQ(preview(), std::nullopt);
}

TEST_F(PreviewTest, SaysWhatAMessageIs) {
    auto file = [](FileKind kind, std::optional<std::string> emoji = {}) {
        return FileRow{.id = "f",
                       .name = "plan.pdf",
                       .mime = "",
                       .kind = kind,
                       .sha256 = "",
                       .state = FileState::Remote,
                       .sticker_emoji = std::move(emoji)};
    };
    // "é" takes two bytes in UTF-8, so this is 400 bytes long. The expected cuts at 240 and 232
    // bytes are even and split no character; with the emoji and space, 5 bytes, the poll's preview
    // comes to 237.
    std::string long_text;
    for (int i = 0; i < 200; ++i)
        long_text += "é";
    struct Case {
        MessageKind type;
        std::string text;
        std::optional<FileRow> file;
        std::string shown;
    };
    for (const auto& [type, words, file, shown] : std::initializer_list<Case>{
             {MessageKind::Text, "Hello\nBen", {}, "Hello\nBen"},
             {MessageKind::Text, long_text, {}, long_text.substr(0, 240)},
             {MessageKind::Poll, "Tea?", {}, "📊 Tea?"},
             {MessageKind::Poll, long_text, {}, "📊 " + long_text.substr(0, 232)},
             {MessageKind::File, "caption", {}, "File"},
             {MessageKind::File, "caption", file(FileKind::File), "plan.pdf"},
             {MessageKind::File, "", file(FileKind::Image), "Photo"},
             {MessageKind::File, "", file(FileKind::Voice), "Voice note"},
             {MessageKind::File, "", file(FileKind::Round), "Video message"},
             {MessageKind::File, "", file(FileKind::Sticker), "Sticker"},
             {MessageKind::File, "", file(FileKind::Sticker, "👍"), "👍 Sticker"},
         }) {
        // Each file uses the id "f", so one left from the previous round would give a name to a
        // message that should have none.
        run("DELETE FROM file");
        if (file)
            store(*file);
        // Every message refers to "f", even when no such file is stored. That is how a file
        // message comes to show just "File", and its caption isn't used in either case.
        store(with(text("m", 1, words), [&](auto& row) {
            row.type = type;
            row.file_id = "f";
        }));
        EXPECT_EQ(preview(), shown);
    }
}

} // namespace
} // namespace velmo
