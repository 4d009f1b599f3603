#include "core/base64url.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Base64Url, WritesAndReadsBackTheSameBytes) {
    struct Case {
        std::string_view bytes, text;
    };
    for (const auto& [bytes, text] : std::initializer_list<Case>{
             {"", ""},
             {"f", "Zg"},
             {"fo", "Zm8"},
             {"foo", "Zm9v"},
             {"foob", "Zm9vYg"},
             {"\xFB\xFF\xBF", "-_-_"},
             {"\xFF\xFF", "__8"},
         }) {
        EXPECT_EQ(b64url(bytes_of(bytes)), text);
        const auto decoded = b64url_decode(text);
        ASSERT_TRUE(decoded) << text;
        EXPECT_EQ(text_of(*decoded), bytes);
    }
}

TEST(Base64Url, RefusesTextsThatArentCanonical) {
    for (const std::string_view text : {"Z", "Zm9vY", "Zg==", "Zm8=", "Zm9v ", " Zm9v", "Zm\n9v", "+/+/",
                                        "Zm9\xC3", "Zh", "Zv", "Zm9", "Zm_"})
        EXPECT_FALSE(b64url_decode(text)) << text;
    EXPECT_FALSE(b64url_decode(std::string_view("Zm9\0", 4)));
}

TEST(Base64Url, ArraysRefuseOtherLengths) {
    EXPECT_TRUE(b64url_array<3>("Zm9v"));
    EXPECT_FALSE(b64url_array<2>("Zm9v"));
    EXPECT_FALSE(b64url_array<4>("Zm9v"));
}

} // namespace velmo
