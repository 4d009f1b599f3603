#include "core/envelope.h"

#include "core/base64url.h"
#include "core/ids.h"

#include <cmath>
#include <gmock/gmock.h>
#include <limits>

namespace velmo {

namespace {

std::expected<Envelope, ReadError> read(std::string_view json) { return Envelope::from_json(bytes_of(json)); }

/// An envelope with these members in addition to the required ones.
std::string with(std::string_view members) {
    return R"({"type":"typing","id":"x","ts":5,)" + std::string(members) + "}";
}

/// Every field of every record, in the order they are written.
constexpr std::string_view everything =
    R"({"v":7,"type":"edit","id":"i","ts":-5,"conv":"g:1","convKind":"group","name":"Zoë","ik":"k","account":"a",)"
    R"("intro":"","text":"a\n\t\"\\é\u0001/","reply":"r","fwd":"f","mentions":[],"repliesTo":"b","everyone":false,)"
    R"("photo":"p","photoId":"q","target":"t","emoji":"👍","on":true,"ids":["1","2"],"state":"s",)"
    R"("file":{"id":"i","name":"n","mime":"m","size":-1,"kind":"voice","sha256":"s","thumb":"","key":"k","blob":"b",)"
    R"("get":"g","inline":"i","duration":3.0,"sticker":{"set":"x:1","title":"T","emoji":"🐟"}},)"
    R"("poll":{"q":"?","opts":["a","b"],"multi":false},"choices":[-1,0,9223372036854775807],"title":"t",)"
    R"("members":[{"account":"a","ik":"k","name":"n","role":"owner","addedAt":1},{"account":"b","ik":"l"}],)"
    R"("timer":0,"history":true,"sig":"s","spk":"p","cursor":"c","recs":[{"rec":"r","sig":"s","spk":"p"}],)"
    R"("next":"n","until":-9223372036854775808,"have":4,"room":"r","video":true,"since":6})";

} // namespace

TEST(Envelope, WritesEveryFieldInOrder) {
    auto envelope = read(everything);
    ASSERT_TRUE(envelope) << envelope.error().message;
    EXPECT_EQ(envelope->to_json(), everything);
    EXPECT_EQ(envelope->text, "a\n\t\"\\é\x01/");
    EXPECT_EQ(envelope->file->duration, 3);
    EXPECT_EQ(read(envelope->to_json()).value(), *envelope);
}

TEST(Envelope, KnowsEveryType) {
    EXPECT_EQ(envelope_types, 26);
    for (std::uint8_t index = 0; index < envelope_types; ++index) {
        const auto type = static_cast<EnvelopeType>(index);
        auto envelope = Envelope::make(type);
        EXPECT_NE(envelope.to_json().find(tag_of(type)), std::string::npos);
        EXPECT_EQ(read(envelope.to_json()).value(), envelope);
    }
}

TEST(Envelope, NewOnesHaveTheirOwnIdAndTheTime) {
    auto before = now_ms();
    auto envelope = Envelope::make(EnvelopeType::Text);
    EXPECT_EQ(b64url_decode(envelope.id).value().size(), 12u);
    EXPECT_NE(envelope.id, Envelope::make(EnvelopeType::Text).id);
    EXPECT_GE(envelope.ts, before);
    EXPECT_LE(envelope.ts, now_ms());
    EXPECT_EQ(envelope.v, 1);
}

TEST(Envelope, ReadsEveryJsonFormOfAnEnvelope) {
    constexpr std::string_view plain = R"({"v":1,"type":"typing","id":"x","ts":5})";
    const std::pair<std::string, std::string_view> cases[] = {
        {R"({"type":"typing","id":"x","ts":5})", plain},
        {" {\n\"ts\" : 5 , \"id\":\"x\",\t\"type\":\"typing\"}\r\n", plain},
        {R"({"type":{"typing":null},"id":"x","ts":5})", plain},
        {R"({"t\u0079pe":"typing","id":"x","ts":5})", plain},
        {R"([1,"typing","x",5])", plain},
        {R"([1,"typing","x",5,null])", plain},
        {with(R"("conv":null,"ids":null,"file":null,"everyone":null,"timer":null)"), plain},
        {with(R"("Conv":1,"Conv":2,"new":{"a":[{}],"b":[1e999,"\ud800",-0]})"), plain},
        {with("\"deep\":" + std::string(1000, '[') + std::string(1000, ']')), plain},
        {with(R"("file":["i","n","m",0,"k","s"])"),
         R"({"v":1,"type":"typing","id":"x","ts":5,"file":{"id":"i","name":"n","mime":"m","size":0,"kind":"k","sha256":"s"}})"},
        {with(R"("poll":{"opts":[],"multi":null,"q":"","x":1,"x":2})"),
         R"({"v":1,"type":"typing","id":"x","ts":5,"poll":{"q":"","opts":[]}})"},
        {with(R"("members":[["a","k",null,"admin"]],"recs":[])"),
         R"({"v":1,"type":"typing","id":"x","ts":5,"members":[{"account":"a","ik":"k","role":"admin"}],"recs":[]})"},
    };
    for (const auto& [json, written] : cases) {
        auto envelope = read(json);
        ASSERT_TRUE(envelope) << json << ": " << envelope.error().message;
        EXPECT_EQ(envelope->to_json(), written);
    }
}

TEST(Envelope, NamesWhatItRefuses) {
    const std::pair<std::string, std::string_view> cases[] = {
        {"", "expected an object"},
        {"\"text\"", "expected an object"},
        {"{}", "`type`"},
        {R"({"type":"typing","ts":5})", "`id`"},
        {R"({"type":"typing","id":"x"})", "`ts`"},
        {R"([1,"typing","x"])", "`ts`"},
        {"[1,\"typing\",\"x\",5" +
             [] {
                 std::string nulls;
                 for (int i = 0; i < 37; ++i)
                     nulls += ",null";
                 return nulls;
             }() +
             "]",
         "too many"},
        {R"({"type":"Typing","id":"x","ts":5})", "`type`"},
        {R"({"type":{"typing":null,"text":null},"id":"x","ts":5})", "`type`"},
        {R"({"type":{},"id":"x","ts":5})", "`type`"},
        {R"({"type":"typing","id":null,"ts":5})", "`id`"},
        {R"({"type":"typing","id":"x","ts":5.0})", "`ts`"},
        {R"({"type":"typing","id":"x","ts":"5"})", "`ts`"},
        {R"({"type":"typing","id":"x","ts":null})", "`ts`"},
        {R"({"type":"typing","id":"x","ts":5} 1)", "after the end"},
        {with(R"("v":null)"), "`v`"},
        {with(R"("since":-0)"), "`since`"},
        {with(R"("since":1e3)"), "`since`"},
        {with(R"("since":9223372036854775808)"), "`since`"},
        {with(R"("conv":null,"conv":"a")"), "repeated field `conv`"},
        {with(R"("conv":1)"), "`conv`"},
        {with(R"("conv":"\ud83d")"), "`conv`"},
        {with("\"conv\":\"\xFF\""), "UTF-8"},
        {with(R"("everyone":1)"), "`everyone`"},
        {with(R"("ids":"a")"), "`ids`"},
        {with(R"("ids":[null])"), "`ids`"},
        {with(R"("choices":[1.0])"), "`choices`"},
        {with(R"("members":[null])"), "`members`"},
        {with(R"("members":[{"name":"n"}])"), "`account`"},
        {with(R"("recs":[{"rec":"","sig":""}])"), "`spk`"},
        {with(R"("poll":{"q":"","opts":null})"), "`opts`"},
        {with(R"("file":{"id":"","mime":"","size":0,"sha256":""})"), "`name`"},
        {with(R"("file":["","","",0,"","",null,null,null,null,null,null,null,null])"), "too many"},
        {with(R"("file":["","","",0,"","","","","","","","3"])"), "`duration`"},
        {with(R"("new":[1,])"), "expected"},
        {with(R"("new":{"a" 1})"), "expected"},
        {with(R"("new":"\x")"), "escape"},
        {with("\"new\":" + std::string(1001, '[') + std::string(1001, ']')), "deep"},
        {with("\"new\":" + std::string(5'000'000, '[')), "deep"},
    };
    for (const auto& [json, reason] : cases) {
        auto envelope = read(json);
        ASSERT_FALSE(envelope) << json;
        EXPECT_THAT(envelope.error().message, testing::HasSubstr(reason)) << json.substr(0, 100);
    }
}

TEST(Envelope, DurationsThatNoNumberHoldsReadAsAbsent) {
    auto envelope = Envelope::make(EnvelopeType::File);
    envelope.file.emplace().duration = std::nan("");
    EXPECT_THAT(envelope.to_json(), testing::HasSubstr(R"("duration":null})"));
    EXPECT_EQ(read(envelope.to_json())->file->duration, std::nullopt);
}

namespace {

Envelope envelope_of(std::string_view json) {
    auto envelope = read(json);
    return envelope ? std::move(*envelope) : throw std::runtime_error(envelope.error().message);
}

} // namespace

TEST(Envelope, TellsTheServerWhetherToNotify) {
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"contact-request", "", R"("request")"},
        {"contact-accept", "", R"("request")"},
        {"text", "", "true"},
        {"text", R"(,"conv":"s:1")", "false"},
        {"text", R"(,"convKind":"secret","conv":"d:a:b")", "false"},
        {"file", "", "true"},
        {"reaction", "", "true"},
        {"reaction", R"(,"on":false)", "false"},
        {"conv", R"(,"convKind":"group")", "true"},
        {"conv", R"(,"convKind":"group","state":"added","timer":1)", R"("request")"},
        {"conv", R"(,"convKind":"group","state":"leave")", "false"},
        {"conv", R"(,"convKind":"group","history":false)", "false"},
        {"conv", R"(,"state":"added")", "false"},
        {"edit", "", "false"},
        {"receipt", "", "false"},
    };
    for (auto [type, members, value] : cases) {
        auto json = R"({"id":"x","ts":5,"type":")" + std::string(type) + '"' + std::string(members) + "}";
        EXPECT_EQ(json::write(envelope_of(json).notify_value()), value) << json;
    }
}

TEST(Envelope, MentionsOnlyInGroupsAndOnlyWhatNotifies) {
    const std::tuple<std::string_view, bool> cases[] = {
        {R"({"id":"x","ts":5,"type":"text","conv":"g:1","mentions":["b","me"]})", true},
        {R"({"id":"x","ts":5,"type":"text","conv":"g:1","repliesTo":"me"})", true},
        {R"({"id":"x","ts":5,"type":"file","conv":"g:1","everyone":true})", true},
        {R"({"id":"x","ts":5,"type":"text","conv":"g:1","mentions":["b"],"everyone":false})", false},
        {R"({"id":"x","ts":5,"type":"edit","conv":"g:1","everyone":true})", false},
        {R"({"id":"x","ts":5,"type":"text","conv":"d:me:b","everyone":true,"mentions":["me"]})", false},
        {R"({"id":"x","ts":5,"type":"text","mentions":["me"]})", false},
    };
    for (auto [json, mentions] : cases)
        EXPECT_EQ(envelope_of(json).mentions_account("me"), mentions) << json;
}

} // namespace velmo
