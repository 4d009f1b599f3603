/*
 * Tests how JSON frames from the server become events and how a frame to the server is written.
 * The tables hold frames as text; json::parse_object() and read_server_frame() turn each into a
 * value, which describe() reduces to one line for comparison. Account limits are compared as whole
 * structures instead.
 */
#include "net/frames.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velmo::net {
namespace {

/// Describes a frame in one line, so that a table can list what is expected.
std::string describe(const NetEvent& event) {
    // std::visit needs an overload for each kind of event, so a new kind doesn't compile until it
    // is described here.
    struct {
        std::string operator()(const link_event::Link&) { return "link"; }
        std::string operator()(const link_event::Ready& ready) { return "ready " + ready.limits.account; }
        std::string operator()(const link_event::Limits& limits) { return "limits " + limits.limits.account; }
        std::string operator()(const link_event::Message& message) {
            return fmt::format("{} from {}: {} ({}) at {}", message.kind, message.from, text_of(message.body),
                               message.mid.value_or("-"), message.ts);
        }
        std::string operator()(const link_event::Presence& presence) {
            return presence.account + (presence.online ? " online" : " offline");
        }
        std::string operator()(const link_event::Other& other) { return "other " + json::write(other.frame); }
    } words;
    return std::visit(words, event);
}

// "nothing" stands for a frame that is neither a hello nor an event, either because it needs no
// reaction, like "pong", or because a required field is unusable.
std::string describe(const ServerFrame& frame) {
    if (const auto* hello = std::get_if<Hello>(&frame))
        return "hello " + hello->nonce;
    const auto* event = std::get_if<NetEvent>(&frame);
    return event ? describe(*event) : "nothing";
}

} // namespace

// A missing sender, account or nonce discards the frame, and so does a body with padding: "aGk" is
// "hi", but "aGk=" is refused. Other fields fall back: a missing kind becomes "msg", a mid that
// isn't text counts as absent, and online is true only for a real true. A ts of 1.5 or
// 9223372036854775808, one more than a signed 64-bit number can hold, becomes 0, while -5 is kept.
TEST(Frames, AreReadAlsoIfFieldsAreMissing) {
    struct {
        std::string_view frame, meaning;
    } cases[] = {
        {R"({"t":"hello","nonce":"n"})", "hello n"},
        {R"({"t":"hello","nonce":7})", "nothing"},
        {R"({"t":"pong"})", "nothing"},
        {R"({"t":"ready","account":"a"})", "ready a"},
        {R"({"t":"tier","account":"a"})", "limits a"},
        {R"({"t":"Ready"})", R"(other {"t":"Ready"})"},
        {R"({"t":7})", R"(other {"t":7})"},
        {R"({"t":"error","code":"bad_op","pad":"p"})", R"(other {"t":"error","code":"bad_op","pad":"p"})"},
        {R"({"t":"msg","from":"a","body":"aGk","mid":"m","kind":"eph","ts":5})", "eph from a: hi (m) at 5"},
        {R"({"t":"msg","from":"a","body":"aGk","mid":7,"ts":1.5})", "msg from a: hi (-) at 0"},
        {R"({"t":"msg","from":"a","body":"aGk","ts":-5})", "msg from a: hi (-) at -5"},
        {R"({"t":"msg","from":"a","body":"aGk","ts":9223372036854775808})", "msg from a: hi (-) at 0"},
        {R"({"t":"msg","from":"a","body":"aGk="})", "nothing"},
        {R"({"t":"msg","body":"aGk"})", "nothing"},
        {R"({"t":"presence","account":"a","online":true})", "a online"},
        {R"({"t":"presence","account":"a","online":1})", "a offline"},
        {R"({"t":"presence","online":true})", "nothing"},
    };
    // value() throws if a line of the table isn't a JSON object, so a typing mistake there can't
    // pass for "nothing".
    for (const auto& [frame, meaning] : cases)
        EXPECT_EQ(describe(read_server_frame(json::parse_object(frame).value())), meaning) << frame;
}

TEST(Frames, ReadTheLimitsOfTheAccount) {
    auto read = [](std::string_view frame) { return account_limits(json::parse_object(frame).value()); };

    EXPECT_EQ(read(R"({"t":"ready","account":"a","tier":"free",
                       "limits":{"offline_per_day":200,"max_body":6144,"wait_days":30,"blobs":true,
                                 "blob_max":104857600,"host_calls":true,"traffic_included":1000000000},
                       "usage":{"offline_today":3,"traffic_month":4}})"),
              (AccountLimits{"a", "free", 200, 6144, 30, true, 104857600, 1000000000, 3, 4}));
    // 1.5, a number beyond the signed 64-bit range and a 1 in place of true leave their fields at
    // the defaults. The -1 is a valid integer and is kept.
    EXPECT_EQ(read(R"({"t":"ready","limits":{"offline_per_day":1.5,"max_body":18446744073709551615,"blobs":1},
                       "usage":{"offline_today":-1}})"),
              (AccountLimits{.offline_today = -1}));
    // Sections that aren't objects count as missing.
    EXPECT_EQ(read(R"({"t":"ready","limits":7,"usage":[]})"), AccountLimits{});
}

TEST(Frames, KeepTheirOrderOfKeys) {
    ByteArray<2> sealed{'h', 'i'};
    json::Object extras{{"notify", true}, {"kind", "sync"}};
    // The "kind" from the extras replaces "msg" in its place before the body instead of appearing
    // twice, while the new key "notify" goes to the end.
    EXPECT_EQ(json::write(send_frame("a", "msg", sealed, extras)),
              R"({"t":"send","to":"a","kind":"sync","body":"aGk","notify":true})");
}

} // namespace velmo::net
