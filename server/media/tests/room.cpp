/*
 * Lets members join a room with two places and checks who gets in and who is sent away. Each join
 * brings its own `Door`, which the test keeps so that it can still read the reason after the
 * member is gone. The loop is never run: everything checked here happens within the calls
 * themselves.
 */
#include "server/media/media_room.h"
#include "server/media/quiet_library.h"

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

namespace velmo::forwarding::test {

/// Keeps why its member had to leave.
class Door final : public Signal {
public:
    void send(const media::Response& response) override {
        if (const auto* leave = std::get_if<media::Leave>(&response.content))
            sent_away = leave->reason;
    }
    void close() override {}
    void cut() override {}

    std::optional<media::Leave::Reason> sent_away;
};

TEST(Room, WhoLeavesAFullCallMakesRoomForAnother) {
    quiet_library();
    boost::asio::io_context loop;
    // With port 0, the system picks a free one.
    const auto port = UdpPort::open(loop.get_executor(), boost::asio::ip::make_address("127.0.0.1"), 0);
    const Certificate certificate;
    const TokenMint mint(std::chrono::seconds(60));
    Room room("room", {**port, certificate, mint, 2});
    const auto join = [&](const char* name) {
        const auto door = std::make_shared<Door>();
        room.admit(name);
        return std::pair(room.join(name, name, {door, "127.0.0.1"}) != nullptr, door);
    };
    const auto ann = join("ann"), ben = join("ben");
    EXPECT_FALSE(join("cleo").first);
    EXPECT_TRUE(join("ann").first) << "she has a place already";
    EXPECT_EQ(ann.second->sent_away, media::Leave::Reason::DuplicateIdentity);

    // Ben's place must be free as soon as this returns, since Cleo, who was refused before, tries
    // next.
    room.step_out("ben");
    EXPECT_TRUE(join("cleo").first);
    EXPECT_TRUE(ben.second->sent_away);
    EXPECT_FALSE(room.find("ben"));
}

} // namespace velmo::forwarding::test
