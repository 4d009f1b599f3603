/*
 * Checks the one-line preview of a file in a notification. The kind decides first, then the MIME
 * type, and at last the file name; a caption follows behind a dot.
 */
#include "core/notification_text.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(NotificationText, NamesTheFile) {
    const StickerRef cat{.set = "tg:cats", .title = "Cats", .emoji = "😺"};
    const StickerRef plain{.set = "tg:cats", .title = "Cats", .emoji = {}};
    struct Case {
        std::string kind, mime;
        std::optional<StickerRef> sticker;
        std::string_view preview;
    };
    // The kind "voice" or "round" wins over the MIME type. The type is compared with case, so
    // "image/GIF" is an ordinary photo.
    for (const auto& [kind, mime, sticker, preview] : std::initializer_list<Case>{
             {"sticker", "image/webp", cat, "😺 Sticker"},
             {"sticker", "image/webp", plain, "Sticker"},
             {"sticker", "image/webp", {}, "Sticker"},
             {"image", "image/gif", {}, "GIF"},
             {"image", "image/GIF", {}, "📷 Photo"},
             {"voice", "audio/ogg", {}, "🎤 Voice message"},
             {"round", "video/mp4", {}, "📹 Video message"},
             {"file", "video/mp4", {}, "🎥 Video"},
             {"file", "text/plain", {}, "📎 notes.txt"},
         }) {
        FileRef file;
        file.name = "notes.txt";
        file.kind = kind;
        file.mime = mime;
        file.sticker = sticker;
        EXPECT_EQ(notification_preview(file, std::nullopt), preview);
        // An empty caption counts as none, or the preview would end in a lone dot.
        EXPECT_EQ(notification_preview(file, ""), preview);
        EXPECT_EQ(notification_preview(file, "look"), std::string(preview) + " · look");
    }
    EXPECT_EQ(notification_preview(std::nullopt, std::nullopt), "📎 File");
}

} // namespace velmo
