#include "rtc/server_call.h"

#include "core/statements.h"
#include "rtc/tests/caller.h"
#include "server/tests/client.h"

namespace velmo::rtc {
namespace {

using namespace call_report;

/// Somebody in a call over the server.
class Guest : public Person {
public:
    Guest(boost::asio::thread_pool& pool, const Server& server, const Room& room, double pitch = 440,
          JoinProof host = {})
        : Person(pitch) {
        call.emplace(pool.get_executor(),
                     ServerCallSetup{.server = server.url(),
                                     .room = room,
                                     .media = media,
                                     .name = "Singer of " + std::to_string(int(pitch)),
                                     .host = std::move(host)},
                     listener());
    }
    /// Our own id, once we are in the call.
    std::string joined() { return expect<OwnId>().id; }

    std::optional<ServerCall> call;
};

struct ServerCallTest : CallTest {
    /// Opens the room in the host's name.
    void SetUp() override { open_room(); }
    void open_room() {
        server::test::TestClient account(server->port());
        account.sign_in(host);
        const auto proof = sign_join(room, account.nonce());
        ASSERT_EQ(
            account.outcome({{"t", "call-new"}, {"room", room.id}, {"pub", proof.pub}, {"sig", proof.sig}}),
            "ok");
    }
    JoinProof host_proof() const {
        return [host = host, id = room.id](std::string_view nonce) {
            return sign_statement(host, host_statement(id, nonce));
        };
    }

    const Identity host = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
};

TEST_F(ServerCallTest, PeopleHearAndSeeEachOther) {
    Guest ann(pool, *server, room, 440), ben(pool, *server, room, 660);
    const auto ann_id = ann.joined(), ben_id = ben.joined();
    EXPECT_EQ(ann.expect<PeerName>().name, "Singer of 660");
    EXPECT_TRUE(ben.expect<PeerMic>().on);
    ann.expect_voices(1);
    ben.expect_voices(1);

    ann.media.camera->start(start_test_pattern(*ann.media.camera, 640, 480, 15));
    ann.call->camera_changed();
    ann.media.screen->start(start_test_pattern(*ann.media.screen, 1280, 720, 15));
    ann.call->screen_changed({1280, 15});
    EXPECT_EQ(ben.expect<PeerScreen>().peer, ann_id);
    const auto [blue, green, red] = colour_of(*ben.call, ann_id, VideoKind::Camera, 640, 480);
    EXPECT_GT(red, green); // the pattern is warm
    EXPECT_GT(red, blue);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 1280, 720);

    ann.media.screen->stop();
    ann.call->screen_changed({1280, 15});
    EXPECT_FALSE(ben.expect<PeerScreen>().on);
    ann.media.screen->start(start_test_pattern(*ann.media.screen, 640, 360, 15));
    ann.call->screen_changed({1920, 15});
    EXPECT_TRUE(ben.expect<PeerScreen>().on);
    colour_of(*ben.call, ann_id, VideoKind::Screen, 640, 360);

    ann.media.camera->stop();
    ann.call->camera_changed();
    ben.expect<PeerVideo>([](const auto& video) { return video.kind == VideoKind::Camera && !video.on; });

    ann.call->set_microphone(false);
    EXPECT_FALSE(ben.expect<PeerMic>().on);
    ann.call->tell(call_message::Chat{.id = "1", .text = "not a caption"});
    ann.call->tell(call_message::Caption{7, "hello", true});
    const auto caption = ben.expect<Caption>();
    EXPECT_EQ(caption.peer, ann_id);
    EXPECT_EQ(caption.text, "hello");
    EXPECT_EQ(caption.line, 7);

    ben.call.reset();
    EXPECT_EQ(ann.expect<PeerLeft>().peer, ben_id);
}

} // namespace
} // namespace velmo::rtc
