#include "app/ui/emoji.h"

#include "app/tests/stage.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace {
int pictures_unpacked = 0;
}

/// Replaces the function that Qt calls, to count how often an emoji's picture is unpacked.
FT_Error FT_Load_Glyph(FT_Face font, FT_UInt glyph, FT_Int32 flags) {
    static const auto load = reinterpret_cast<decltype(&FT_Load_Glyph)>(::dlsym(RTLD_NEXT, "FT_Load_Glyph"));
    if (FT_HAS_COLOR(font))
        ++pictures_unpacked;
    return load(font, glyph, flags);
}

namespace velmo {

TEST(Emoji, AreFoundWithAllTheirParts) {
    const std::pair<QString, QStringList> cases[] = {
        {"I ❤️ you ❤️‍🔥, 1️⃣ 🏳️‍🌈 🕵️‍♀️ 👍🏽 🇩🇪!",
         {"❤️", "❤️‍🔥", "1️⃣", "🏳️‍🌈", "🕵️‍♀️", "👍🏽", "🇩🇪"}},
        {"😀😀 😀", {"😀😀", "😀"}},
        {"❤ ☀ © 1 é “语” हिन्दी", {}}, // characters that the text's own font draws
        {"", {}},
    };
    for (const auto& [text, emoji] : cases) {
        QStringList found;
        for (const auto& format : emoji_formats(text, {}))
            found += text.sliced(format.start, format.length);
        EXPECT_EQ(found, emoji) << qUtf8Printable(text);
    }
}

/// Measuring an emoji unpacks its large picture, and a chat may show hundreds of them.
TEST(Emoji, AreMeasuredOnce) {
    Stage stage("Column { Label { objectName: 'label' } MessageText { objectName: 'message'; text: '' }"
                "TextBox { name: 'box'; width: 200 } TextField { objectName: 'field' } }");
    for (const char* place : {"label", "message", "box", "field"}) {
        const auto show = [&](const char* text) {
            stage.element(place).setProperty("text", text);
            stage.picture(place);
            return std::exchange(pictures_unpacked, 0);
        };
        EXPECT_GT(show("👍 ❤️"), 0) << place;
        EXPECT_EQ(show("👍 ❤️ again"), 0) << place;
    }
}

/// An emoji that is split up or drawn as a letter has a different width.
TEST(Emoji, AreDrawnWholeInEveryText) {
    Stage stage("Column { Label { objectName: 'label' } MessageText { objectName: 'message'; text: '' }"
                "TextBox { name: 'box'; width: 200 } TextField { objectName: 'field' } }");
    const std::pair<const char*, const char*> places[] = {{"label", "implicitWidth"},
                                                          {"message", "implicitWidth"},
                                                          {"box", "contentWidth"},
                                                          {"field", "contentWidth"}};
    for (const auto& [name, width] : places) {
        const auto width_of = [&](const char* text) {
            stage.element(name).setProperty("text", text);
            return stage.value(name, width).toReal();
        };
        const qreal usual = width_of("😀");
        for (const char* emoji : {"❤️", "❤️‍🔥", "1️⃣", "🏳️‍🌈", "🕵️‍♀️", "⚠️"})
            EXPECT_EQ(width_of(emoji), usual) << emoji << " in " << name;
    }
}

} // namespace velmo
