#include "rtc/call_messages.h"

#include "rtc/sdp_sound.h"

#include <gtest/gtest.h>

namespace velmo::rtc {
namespace {

using namespace call_message;

TEST(CallMessages, ReadWhatIsWritten) {
    const std::pair<CallMessage, std::string_view> cases[] = {
        {Chat{"i", "\"", -5}, R"({"t":"chat","id":"i","text":"\"","ts":-5})"},
        {Screen{true}, R"({"t":"screen","on":true})"},
        {Watch{false}, R"({"t":"watch","on":false})"},
        {Caps{true}, R"({"t":"caps","music":true})"},
        {Caps{}, R"({"t":"caps"})"},
        {Music{true, "a"}, R"({"t":"music","on":true,"app":"a"})"},
        {Mic{true}, R"({"t":"mic","on":true})"},
        {Caption{1, "a", true}, R"({"t":"caption","n":1,"text":"a","final":true})"},
        {Who{"a", "b", "c"}, R"({"t":"who","name":"a","pub":"b","sig":"c"})"},
        {FileMeta{1, "i", "k", "n", "m", 2, 3},
         R"({"t":"file-meta","seq":1,"id":"i","kind":"k","name":"n","mime":"m","size":2,"chunks":3})"},
    };
    for (const auto& [message, text] : cases) {
        EXPECT_EQ(write_call_message(message), text);
        EXPECT_EQ(read_call_message(bytes_of(text)), message) << text;
    }
    EXPECT_EQ(read_call_message(bytes_of(R"( {"more":[{}],"on":true,"t":"mic"} )")), CallMessage(Mic{true}));
}

TEST(CallMessages, IgnoresMalformedMessages) {
    for (std::string_view text :
         {R"({"t":"mic"})", R"({"t":"mic","on":1})", R"({"t":"mic","on":true,"on":true})",
          R"({"t":"MIC","on":true})", R"({"t":"reaction","on":true})", R"({"t":5})",
          R"({"t":"chat","id":"i","text":"t","ts":1.0})", R"({"t":"mic","on":true}x)", R"({"on":true})", "[]",
          "", "null"})
        EXPECT_EQ(read_call_message(bytes_of(text)), CallMessage()) << text;
}

TEST(Stereo, IsAddedToTheParametersOfOpus) {
    constexpr std::string_view ours = "stereo=1;sprop-stereo=1;maxaveragebitrate=128000;usedtx=0";
    const std::string before = "v=0\r\na=rtpmap:9 G722/8000\r\na=rtpmap:111 OPUS/48000/2\r\n";
    const auto with = [&](std::string_view parameters) {
        return before + "a=fmtp:111 " + std::string(parameters) + "\r\na=fmtp:9 usedtx=1\r\n";
    };
    EXPECT_EQ(with_stereo(with("minptime=10;useinbandfec=1")),
              with("minptime=10;useinbandfec=1;" + std::string(ours)));
    EXPECT_EQ(with_stereo(with("stereo=0;minptime=10;usedtx=1")), with("minptime=10;" + std::string(ours)));
    for (const auto& unchanged :
         {before, std::string("a=rtpmap:111 opus/48000/1\r\na=fmtp:111 x\r\n"), std::string()})
        EXPECT_EQ(with_stereo(unchanged), unchanged);
}

TEST(Stereo, ComesWhereTheServerOffersIt) {
    const auto section = [](std::string_view parameters) {
        return "m=audio 9 X 111\r\na=rtpmap:111 opus/48000/2\r\na=fmtp:111 minptime=10" +
               std::string(parameters) + "\r\n";
    };
    const auto answer = "v=0\r\n" + section("") + section("");
    const auto expected = "v=0\r\n" + section("") + with_stereo(section(""));
    for (const auto* offered : {";sprop-stereo=1", ";stereo=1;sprop-stereo=1"})
        EXPECT_EQ(with_stereo_as_offered(answer, "v=0\r\n" + section("") + section(offered)), expected);
}

} // namespace
} // namespace velmo::rtc
