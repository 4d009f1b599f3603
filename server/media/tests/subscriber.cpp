/*
 * Checks that a track which is hidden and shown again many times doesn't make the offer grow. The
 * participant never answers the first offer, so its place can't be given away at once, and later
 * subscriptions have to share a successor.
 */
#include "server/media/subscriber.h"

#include "server/media/quiet_library.h"

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

namespace velmo::forwarding::test {

/// Somebody shows and hides their screen as fast as they can, and a slow participant doesn't answer
/// meanwhile.
TEST(Subscriber, NeedsNoMorePlacesForATrackThatComesAndGoes) {
    quiet_library();
    boost::asio::io_context loop;
    const auto port = UdpPort::open(loop.get_executor(), boost::asio::ip::make_address("127.0.0.1"), 0);
    const Certificate certificate;
    Subscriber subscriber(**port, certificate);
    PublishedTrack screen;
    screen.info.type = media::TrackType::Video;
    screen.streams.emplace_back("q", 64);

    subscriber.subscribe(screen);
    ASSERT_TRUE(subscriber.next_offer("127.0.0.1"));
    for (int i = 0; i < 1000; ++i) {
        subscriber.unsubscribe(screen);
        subscriber.subscribe(screen);
    }
    subscriber.restart();
    const auto offer = subscriber.next_offer("127.0.0.1");
    ASSERT_TRUE(offer);
    int places = 0;
    // Each place is a section of the description. Sections can't be removed once offered, so
    // without reuse there could be 1001 here.
    for (auto at = offer->sdp.find("m=video"); at != std::string::npos;
         at = offer->sdp.find("m=video", at + 1))
        ++places;
    EXPECT_EQ(places, 2) << "the one that they were told about, and its successor";
}

} // namespace velmo::forwarding::test
