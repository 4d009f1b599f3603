/*
 * Checks the reading and writing of protobuf messages byte by byte. Fixed bytes pin what write
 * produces, and a nested message goes through write and read to show that nothing is lost. Bytes
 * put together by hand then show what read accepts, skips or refuses: repeated and unknown fields,
 * cut-off values, and too many entries.
 */
#include "core/media_messages.h"

#include <gtest/gtest.h>

namespace velmo::protobuf {

using namespace media;

TEST(Protobuf, WritesTheBytesThatOtherProgramsExpect) {
    // As the official library writes them.
    EXPECT_EQ(write(Request{Ping{.timestamp = 300}}), "\x82\x01\x03\x08\xac\x02");
    // A negative number is written as 64 bits in groups of seven, which always takes ten bytes.
    EXPECT_EQ(write(Request{std::int64_t{-1}}), "\x70\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01");
    // The length is given because the float contains zero bytes, at which a plain literal would
    // end: 0.5 is 0x3f000000, lowest byte first.
    EXPECT_EQ(write(Response{Speakers{{{.sid = "a", .level = 0.5F, .active = true}}}}),
              std::string_view("\x52\x0c\x0a\x0a\x0a\x01\x61\x15\0\0\0\x3f\x18\x01", 14));
    EXPECT_EQ(write(Response{std::string("t")}), "\x82\x01\x01t");
    // The literal is split because "a" is a hexadecimal digit and would otherwise belong to the
    // \x06 before it.
    EXPECT_EQ(write(Request{Answer{{"answer", "v=0", 7}}}), "\x12\x0f\x0a\x06"
                                                            "answer\x12\x03v=0\x18\x07");
    EXPECT_EQ(write(Request()), "");
}

TEST(Protobuf, ReadsWhatItWrote) {
    const Join join{.participant = {.sid = "PA_1", .identity = "ann"},
                    .others = {{.sid = "PA_2",
                                .state = Participant::State::Active,
                                .tracks = {{.sid = "TR_1", .source = TrackSource::Screen}, {.sid = "TR_2"}},
                                .name = "Bert",
                                .permission = Permission()}},
                    .ping_interval = 10};
    // The variable hides the function of the same name already in its own initializer, so the
    // namespace has to be written out.
    const auto read = protobuf::read<Response>(bytes_of(write(Response{join})));
    ASSERT_TRUE(read && std::holds_alternative<Join>(read->content));
    const auto& copy = std::get<Join>(read->content);
    EXPECT_EQ(copy.participant.identity, "ann");
    ASSERT_EQ(copy.others.size(), 1U);
    EXPECT_EQ(copy.others[0].name, "Bert");
    // The permission was written with default values only. It still has to arrive as present,
    // which is something other than no permission.
    EXPECT_TRUE(copy.others[0].permission);
    ASSERT_EQ(copy.others[0].tracks.size(), 2U);
    EXPECT_EQ(copy.others[0].tracks[0].source, TrackSource::Screen);
    EXPECT_EQ(copy.ping_interval, 10);
}

/// A server names the sender of something by appending that field to its bytes.
TEST(Protobuf, TheLastOfSeveralEqualFieldsCounts) {
    // The first part names a false sender. The appended identity replaces it, while the user data,
    // which the second part doesn't contain, stays.
    const auto claimed = write(Data{.identity = "somebody else", .user = UserData{.payload = "hello"}});
    const auto data = read<Data>(bytes_of(claimed + write(Data{.identity = "ann"})));
    ASSERT_TRUE(data && data->user);
    EXPECT_EQ(data->identity, "ann");
    EXPECT_EQ(data->user->payload, "hello");
}

TEST(Protobuf, SkipsUnknownFields) {
    // A field of each type, followed by the known one.
    const std::string_view unknown =
        "\xf8\x06\x05\xf9\x06\1\2\3\4\5\6\7\x08\xfa\x06\x01x\xfd\x06\1\2\3\4\x08\x09";
    // The tags belong to field 111. The eight-byte value ends in \x08, which is also the tag of
    // the timestamp, so skipping one byte too few would misread what follows.
    const auto ping = read<Ping>(bytes_of(unknown));
    ASSERT_TRUE(ping);
    EXPECT_EQ(ping->timestamp, 9);
    EXPECT_EQ(read<Ping>(bytes_of("\x0a\x01x"))->timestamp, 0) << "a text in the place of a number";
}

TEST(Protobuf, RefusesCutOffAndMalformedMessages) {
    for (const std::string_view bytes : {
             "\x08",                                             // ends before the value
             "\x08\xff",                                         // ends inside the value
             "\x08\xff\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01", // a number of more than 64 bits
             "\x12\x05v=0",                                      // a text longer than the remaining bytes
             "\x02\x01x",                                        // field 0
             "\x0b",                                             // a type that is no longer in use
         })
        EXPECT_FALSE(read<Description>(bytes_of(bytes))) << testing::PrintToString(bytes);
    // The outer field has its full two bytes, but the field inside claims five bytes and has none.
    // The fault has to reach the caller.
    EXPECT_FALSE(read<Response>(bytes_of("\x0a\x02\x12\x05"))) << "a fault within a part";
}

TEST(Protobuf, LimitsTheNumberOfRepeatedFields) {
    // 40,000 bytes in all. Each entry of two bytes would become a whole participant in memory, so
    // the size of the message alone is no sufficient limit.
    std::string many;
    for (int i = 0; i < 20'000; ++i)
        many += std::string_view("\x0a\0", 2); // a participant in two bytes
    EXPECT_FALSE(read<Update>(bytes_of(many)));
}

} // namespace velmo::protobuf
