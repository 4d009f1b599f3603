#include "server/media/forwarder.h"
#include "server/media/tests/official/member.h"
#include "server/tests/http.h"

#include <gtest/gtest.h>

#include <thread>

namespace velmo::forwarding::test {

using velmo::test::OfficialMember;
using Fact = json::Object;
using namespace std::chrono_literals;

/// Real clients in a room, each in a process of its own.
class OfficialClients : public testing::Test {
protected:
    OfficialMember::Options invitation(std::string_view name, int hertz, int width = 0, int height = 0) {
        return {.url = "ws://127.0.0.1:" + std::to_string(forwarder->door()),
                .token = forwarder->admit("room", name, "Name of " + std::string(name)),
                .hertz = hertz,
                .width = width,
                .height = height};
    }

    /// What the door says to somebody with this token.
    unsigned answer_to(std::string_view token) const {
        return server::test::http(forwarder->door(), "GET",
                                  "/rtc/validate?access_token=" + std::string(token))
            .status;
    }

    std::unique_ptr<Forwarder> forwarder = *Forwarder::start({});
};

TEST_F(OfficialClients, HearAndSeeEachOther) {
    OfficialMember anna(invitation("anna", 440, 640, 360));
    ASSERT_TRUE(anna.notices({{"t", "ready"}})) << anna.log();
    OfficialMember ben(invitation("ben", 660, 320, 180));
    auto eavesdropping = invitation("eve", 880);
    eavesdropping.key = "another secret";
    OfficialMember eve(eavesdropping);

    EXPECT_TRUE(ben.notices({{"t", "joined"}, {"who", "ben"}})) << ben.log();
    EXPECT_TRUE(ben.notices({{"t", "sees"}, {"who", "anna"}, {"what", "camera"}, {"size", "640x360"}}))
        << ben.log();
    EXPECT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"what", "mic"}, {"hertz", 660}}))
        << anna.log();
    ben.tell("say I see you");
    EXPECT_TRUE(anna.notices({{"t", "data"}, {"who", "ben"}, {"topic", "caption"}, {"text", "I see you"}}))
        << anna.log();
    ben.tell("mute");
    EXPECT_TRUE(anna.notices({{"t", "muted"}, {"who", "ben"}, {"what", "mic"}})) << anna.log();
    EXPECT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 0}})) << anna.log();
    ben.tell("unmute");
    EXPECT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    ben.tell("leave");
    EXPECT_TRUE(anna.notices({{"t", "left"}, {"who", "ben"}})) << anna.log();

    // Eve was there all the time, but holds another key.
    EXPECT_TRUE(eve.notices({{"t", "left"}, {"who", "ben"}})) << eve.log();
    EXPECT_EQ(eve.log().find(R"("t":"sound")"), std::string::npos) << eve.log();
    EXPECT_EQ(eve.log().find(R"("t":"sees")"), std::string::npos) << eve.log();
    EXPECT_EQ(anna.log().find(R"("t":"sound","who":"eve")"), std::string::npos) << anna.log();
}

TEST_F(OfficialClients, AreCutOffWhenTheyAreSentAway) {
    OfficialMember anna(invitation("anna", 440));
    const auto invited = invitation("ben", 660);
    OfficialMember ben(invited);
    EXPECT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    forwarder->remove("room", "ben");
    EXPECT_TRUE(anna.notices({{"t", "left"}, {"who", "ben"}})) << anna.log();
    EXPECT_TRUE(ben.notices({{"t", "ended"}})) << ben.log();
    OfficialMember again(invited);
    EXPECT_TRUE(again.notices({{"t", "refused"}})) << again.log();
    forwarder->close("room");
    EXPECT_TRUE(anna.notices({{"t", "ended"}})) << anna.log();
}

TEST_F(OfficialClients, ComeBackWithoutSilenceWhenTheirFirstTokenHasExpired) {
    forwarder = *Forwarder::start({.token_lifetime = 3s});
    OfficialMember anna(invitation("anna", 440));
    const auto invited = invitation("ben", 660);
    OfficialMember ben(invited);
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    while (answer_to(invited.token) == 200)
        std::this_thread::sleep_for(100ms);
    EXPECT_TRUE(forwarder->break_signal("ben"));
    EXPECT_TRUE(ben.notices({{"t", "reconnected"}})) << ben.log();
    ben.tell("say I am back");
    EXPECT_TRUE(anna.notices({{"t", "data"}, {"who", "ben"}, {"text", "I am back"}})) << anna.log();
    EXPECT_EQ(anna.log().find(R"("t":"left")"), std::string::npos) << anna.log();
    // It would have noticed silence.
    EXPECT_EQ(anna.log().find(R"("hertz":0)", anna.log().find(R"("hertz":660)")), std::string::npos)
        << anna.log();
}

TEST_F(OfficialClients, GoOnOverABadNetwork) {
    OfficialMember anna(invitation("anna", 440, 640, 360));
    OfficialMember ben(invitation("ben", 660));
    const Fact large = {{"t", "sees"}, {"who", "anna"}, {"size", "640x360"}};
    const Fact small = {{"t", "sees"}, {"who", "anna"}, {"size", "320x180"}};
    ASSERT_TRUE(ben.notices(large)) << ben.log();
    forwarder->lose_packets(10);
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(ben.notices({{"t", "watches"}, {"who", "anna"}})) << ben.log();
    ben.tell("say still there");
    EXPECT_TRUE(anna.notices({{"t", "data"}, {"text", "still there"}})) << anna.log();
    forwarder->lose_packets(0);

    EXPECT_TRUE(forwarder->narrow_line("ben", 300'000));
    EXPECT_TRUE(ben.notices(small)) << ben.log();
    EXPECT_TRUE(forwarder->narrow_line("ben", 0));
    EXPECT_TRUE(ben.notices(large)) << ben.log();
}

} // namespace velmo::forwarding::test
