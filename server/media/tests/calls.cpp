#include "platform/tests/network.h"
#include "server/media/forwarder.h"
#include "server/media/tests/official/official_member.h"
#include "server/tests/test_http.h"

#include <gtest/gtest.h>

namespace velmo::forwarding::test {

using velmo::test::OfficialMember;
using Fact = json::Object;

/// Real clients in a room, each in a separate process.
class OfficialClients : public testing::Test {
protected:
    void SetUp() override {
        if (!has_network())
            GTEST_SKIP() << "LiveKit's client needs more of a network than loopback";
    }

    OfficialMember::Options invitation(std::string_view name, int hertz, int width = 0, int height = 0) {
        return {.url = "ws://127.0.0.1:" + std::to_string(forwarder->signal_port()),
                .token = forwarder->admit("room", name, "Name of " + std::string(name)),
                .hertz = hertz,
                .width = width,
                .height = height};
    }

    /// How the signalling port responds to somebody with this token.
    unsigned answer_to(std::string_view token) const {
        return server::test::http(forwarder->signal_port(), "GET",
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

    ASSERT_TRUE(ben.notices({{"t", "joined"}, {"who", "ben"}})) << ben.log();
    ASSERT_TRUE(ben.notices({{"t", "sees"}, {"who", "anna"}, {"what", "camera"}, {"size", "640x360"}}))
        << ben.log();
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"what", "mic"}, {"hertz", 660}}))
        << anna.log();
    ben.tell("say I see you");
    ASSERT_TRUE(anna.notices({{"t", "data"}, {"who", "ben"}, {"topic", "caption"}, {"text", "I see you"}}))
        << anna.log();
    ben.tell("mute");
    ASSERT_TRUE(anna.notices({{"t", "muted"}, {"who", "ben"}, {"what", "mic"}})) << anna.log();
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 0}})) << anna.log();
    ben.tell("unmute");
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    ASSERT_TRUE(eve.notices({{"t", "ready"}})) << eve.log();
    ben.tell("leave");
    ASSERT_TRUE(anna.notices({{"t", "left"}, {"who", "ben"}})) << anna.log() << "\nben:\n" << ben.log();

    // Eve was there the whole time, but has a different key.
    ASSERT_TRUE(eve.notices({{"t", "left"}, {"who", "ben"}})) << eve.log();
    EXPECT_EQ(eve.log().find(R"("hertz":440)"), std::string::npos) << eve.log();
    EXPECT_EQ(eve.log().find(R"("t":"sees")"), std::string::npos) << eve.log();
    EXPECT_EQ(anna.log().find(R"("who":"eve","what":"mic","hertz":880)"), std::string::npos) << anna.log();
}

TEST_F(OfficialClients, AreCutOffWhenTheyAreSentAway) {
    OfficialMember anna(invitation("anna", 440));
    const auto invited = invitation("ben", 660);
    OfficialMember ben(invited);
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    forwarder->remove("room", "ben");
    ASSERT_TRUE(anna.notices({{"t", "left"}, {"who", "ben"}})) << anna.log();
    ASSERT_TRUE(ben.notices({{"t", "ended"}})) << ben.log();
    OfficialMember again(invited);
    ASSERT_TRUE(again.notices({{"t", "refused"}})) << again.log();
    forwarder->close("room");
    ASSERT_TRUE(anna.notices({{"t", "ended"}})) << anna.log();
}

TEST_F(OfficialClients, ComeBackWithoutSilenceWhenTheirFirstTokenHasExpired) {
    OfficialMember anna(invitation("anna", 440));
    const auto invited = invitation("ben", 660);
    OfficialMember ben(invited);
    ASSERT_TRUE(anna.notices({{"t", "hears"}, {"who", "ben"}, {"hertz", 660}})) << anna.log();
    forwarder->outdate_tokens();
    EXPECT_EQ(answer_to(invited.token), 401U);
    // Once he has received this, he also has his new token.
    anna.tell("mute");
    ASSERT_TRUE(ben.notices({{"t", "muted"}, {"who", "anna"}})) << ben.log();
    EXPECT_TRUE(forwarder->break_signal("ben"));
    ASSERT_TRUE(ben.notices({{"t", "reconnected"}})) << ben.log();
    ben.tell("say I am back");
    ASSERT_TRUE(anna.notices({{"t", "data"}, {"who", "ben"}, {"text", "I am back"}})) << anna.log();
    EXPECT_EQ(anna.log().find(R"("t":"left")"), std::string::npos) << anna.log();
    // His sound never ended: it would have begun again.
    const std::string_view begins = R"({"t":"sound","who":"ben")";
    EXPECT_EQ(anna.log().find(begins), anna.log().rfind(begins)) << anna.log();
}

TEST_F(OfficialClients, GoOnWhenTheNetworkLosesPackets) {
    OfficialMember anna(invitation("anna", 440, 320, 180));
    OfficialMember ben(invitation("ben", 660));
    ASSERT_TRUE(ben.notices({{"t", "sees"}, {"who", "anna"}})) << ben.log();
    forwarder->lose_packets(10);
    ASSERT_TRUE(ben.notices({{"t", "watches"}, {"who", "anna"}})) << ben.log();
    ben.tell("say still there");
    ASSERT_TRUE(anna.notices({{"t", "data"}, {"text", "still there"}})) << anna.log();
}

} // namespace velmo::forwarding::test
