/*
 * Tests how ids are made, told apart and checked. The prefix of a conversation id gives its kind,
 * while the checks for plain ids and sticker sets bound length and alphabet and trim nothing.
 */
#include "core/ids.h"

#include "core/base64url.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Ids, NewOnesAreTwelveRandomBytes) {
    for (auto make : {new_message_id, new_file_id}) {
        const auto id = make();
        EXPECT_TRUE(b64url_array<12>(id)) << id;
        EXPECT_NE(id, make());
    }
}

TEST(Ids, ConversationsKnowTheirKind) {
    // The smaller account comes first, so both people get the same id whoever starts.
    EXPECT_EQ(direct_conversation_id("anna", "bert"), "d:anna:bert");
    EXPECT_EQ(direct_conversation_id("bert", "anna"), "d:anna:bert");
    EXPECT_EQ(direct_conversation_id("an", "anna"), "d:an:anna");
    // Byte 0xC3 is 195 and sorts after "Z", which is 90; as a signed char it would be -61 and come
    // first.
    EXPECT_EQ(direct_conversation_id("\xC3", "Z"), "d:Z:\xC3"); // compared as bytes, not as signed characters

    EXPECT_EQ(conversation_kind("d:anna:bert"), ChatKind::Direct);
    EXPECT_EQ(conversation_kind("g:chess"), ChatKind::Group);
    EXPECT_EQ(conversation_kind("s:hush"), ChatKind::Secret);
    // Whatever lacks a known prefix with its colon counts as direct, and case matters.
    for (const std::string_view id : {"", "s", "x:1", "S:hush"})
        EXPECT_EQ(conversation_kind(id), ChatKind::Direct) << id;
}

TEST(Ids, PlainIdsHaveLettersDigitsAndDashes) {
    for (const std::string_view id : {"a", "AZaz09-_"})
        EXPECT_TRUE(is_plain_id(id)) << id;
    for (const std::string_view id : {"", "a b", "a/b", "a\n", "ä"})
        EXPECT_FALSE(is_plain_id(id)) << id;
    EXPECT_TRUE(is_plain_id(std::string(64, 'a')));
    EXPECT_FALSE(is_plain_id(std::string(65, 'a')));
}

TEST(Ids, StickerSetsHaveTheirOwnForm) {
    const std::string a(65, 'a');
    // After "tg:" 1 to 64 lower-case letters, digits or underscores may follow, after "x:" 16 to
    // 32 letters of either case, digits, dashes or underscores.
    for (const auto& id : {"tg:a", "tg:cats_2", "x:0123456789ABCDEf", "x:0123456789-_abcdefghijklmnopqrst"})
        EXPECT_TRUE(sticker_set_id_ok(id)) << id;
    EXPECT_TRUE(sticker_set_id_ok("tg:" + a.substr(1)));
    EXPECT_TRUE(sticker_set_id_ok("x:" + a.substr(0, 32)));
    for (const auto& id :
         {"", "x:", "tg:", "tg:Cats", "tg:my-cats", " tg:cats", "tg:cats ", "x:0123456789.bcdef"})
        EXPECT_FALSE(sticker_set_id_ok(id)) << id;
    EXPECT_FALSE(sticker_set_id_ok("tg:" + a));
    EXPECT_FALSE(sticker_set_id_ok("x:" + a.substr(0, 15)));
    EXPECT_FALSE(sticker_set_id_ok("x:" + a.substr(0, 33)));
}

} // namespace velmo
