/*
 * Sends pictures of a published track through a `Relay` and checks what a participant gets.
 * `Video::show()` builds a small VP8 packet, stores it in the track's stream and passes it to the
 * relay, which renumbers it and hands it to the `Receiver`. That one keeps packets by sequence
 * number, and `pictures()` turns them into a text with one letter per picture and a dot for each
 * padding packet. So a test can compare a whole course of events with a string such as "cdDE".
 * Time is a plain variable that `show()` moves on.
 */
#include "server/media/relay.h"

#include "server/media/big_endian.h"
#include "server/media/description.h"
#include "server/media/size_choice.h"

#include <gtest/gtest.h>

#include <map>

namespace velmo::forwarding::test {

namespace {

/// A participant that records what it receives.
class Receiver final : public Outlet {
public:
    // The packet must have room for one word of extensions after the 12 bytes of its header. The 1
    // written there is the length in words, and the word itself is zero, which is padding, so the
    // payload is found at 20.
    void send(std::span<std::uint8_t> bytes) override {
        write_u32(bytes, 12, 1); // an empty extension, which would be filled in on the way
        write_u32(bytes, 16, 0);
        const auto packet = RtpPacket::read(bytes, {});
        ASSERT_TRUE(packet);
        EXPECT_FALSE(got.contains(packet->sequence)) << packet->sequence << " came twice";
        got[packet->sequence] = Bytes(bytes.begin(), bytes.end());
    }
    void send_control(ByteView) override {}
    bool may_repeat(std::size_t) override { return true; }

    /// The texts of the pictures in the order of their packets, whose numbers must be consecutive and whose
    /// times must increase.
    std::string pictures() const {
        std::string text;
        std::optional<int> last_number;
        std::uint32_t last_time = 0;
        for (const auto& [sequence, bytes] : got) {
            const auto packet = *RtpPacket::read(bytes, {});
            // Padding has no picture number, so it mustn't take part in the comparison with the
            // previous picture.
            if (packet.payload.empty()) {
                text += '.';
                continue;
            }
            const int number = read_u16(packet.payload, 2) & 0x7FFF;
            if (last_number) {
                // Picture numbers have 15 bits: 0 follows 32'767.
                EXPECT_EQ(number, (*last_number + 1) & 0x7FFF) << text;
                // The difference is unsigned, so a step back in time becomes a huge number and
                // fails as well.
                EXPECT_LT(packet.timestamp - last_time, 1'000'000U) << text;
            }
            last_number = number;
            last_time = packet.timestamp;
            text += static_cast<char>(packet.payload.back());
        }
        return text;
    }
    bool has_gap() const {
        // Numbers 5, 6 and 8 span 4 places but are 3 packets. This, like the order in pictures(),
        // relies on the numbers kept here not wrapping.
        return !got.empty() && got.rbegin()->first - got.begin()->first + 1U != got.size();
    }

    std::map<std::uint16_t, Bytes> got;
};

/// A video in two sizes. Each picture is one packet and ends with a letter that identifies it.
class Video : public testing::Test {
protected:
    void SetUp() override {
        track.info.type = media::TrackType::Video;
        track.streams.emplace_back("q", 64);
        track.streams.emplace_back("h", 64);
        relay.start();
    }

    void show(std::size_t stream, char letter, bool is_key, bool is_lost = false) {
        // The numbers also advance for a lost picture, since the sender did send it; the next one
        // then shows the hole.
        auto& numbers = m_numbers[stream];
        ++numbers.sequence;
        ++numbers.picture;
        const std::uint16_t width = stream ? 640 : 320;
        // The frame starts at index 4, where the lowest bit is 0 for a key frame and 1 for others.
        // The width is stored with its low byte first, and the letter comes last, where pictures()
        // looks for it.
        Bytes payload = {0x90,
                         0x80,
                         0,
                         0,
                         static_cast<std::uint8_t>(is_key ? 0x10 : 0x11),
                         0,
                         0,
                         0x9D,
                         1,
                         0x2A,
                         static_cast<std::uint8_t>(width),
                         static_cast<std::uint8_t>(width >> 8),
                         0,
                         1,
                         static_cast<std::uint8_t>(letter)};
        write_u16(payload, 2, numbers.picture | 0x8000);
        now += 33ms;
        if (is_lost)
            return;
        const RtpPacket packet{.marker = true,
                               .sequence = numbers.sequence,
                               .timestamp =
                                   numbers.time + static_cast<std::uint32_t>(numbers.sequence) * 3000,
                               .payload = payload};
        const auto header = Vp8Header::read(payload);
        // The stream stores the packet before the relay sees it. A relay that is made later can
        // only get earlier pictures from there.
        track.streams[stream].add(packet, header, now);
        relay.pass(stream, packet, header, now);
    }

    PublishedTrack track;
    Receiver receiver;
    // Holds on to the track and the receiver, so it has to be declared after both.
    Relay relay{track, receiver};
    Time now = Clock::now();

private:
    struct Numbers {
        std::uint16_t sequence;
        std::uint16_t picture;
        std::uint32_t time;
    };
    // The two streams start far apart in all three numbers, so a relay that passed them on
    // unchanged would fail in pictures(). The first one's picture number also wraps from 32'767 to
    // 0 at its second picture.
    std::array<Numbers, 2> m_numbers = {{{100, 32'766, 5'000}, {40'000, 9, 4'000'000'000}}};
};

} // namespace

TEST_F(Video, BeginsWithTheLastWholePictureIfThatIsRecent) {
    for (const char letter : {'a', 'b', 'c', 'd'})
        show(1, letter, letter == 'b');
    // A latecomer can't decode `a`, which precedes the key frame `b`, so it begins with `b`. A
    // second later, the stored pictures are too old to be shown at all.
    for (const auto& [late, pictures] : {std::pair(0ms, "bcd"), std::pair(1000ms, "")}) {
        Receiver latecomer;
        Relay other(track, latecomer);
        other.start();
        other.aim_at(1);
        other.begin(now + late);
        other.begin(now + late); // without effect
        EXPECT_EQ(latecomer.pictures(), pictures);
    }
}

TEST_F(Video, ChangesItsSizeAtAKeyFrameAndStaysOneStream) {
    show(0, 'a', true);
    EXPECT_EQ(receiver.pictures(), "") << "nobody wants it yet";
    relay.aim_at(0);
    show(0, 'b', false);
    EXPECT_EQ(relay.awaited_key_frame(), 0U);
    show(0, 'c', true);
    EXPECT_EQ(relay.awaited_key_frame(), std::nullopt);
    relay.aim_at(1);
    // Until the large size has a key frame, the small one goes on: `d` is passed and this `x`
    // isn't. Once `D` has come, even a key frame of the small size is ignored.
    show(1, 'x', false);
    show(0, 'd', false);
    EXPECT_EQ(relay.awaited_key_frame(), 1U);
    show(1, 'D', true);
    show(0, 'x', true);
    show(1, 'E', false);
    EXPECT_EQ(receiver.pictures(), "cdDE");
    // On an overloaded line, the large pictures stop before a small one can begin.
    relay.aim_at(0, true);
    show(1, 'x', false);
    show(0, 'f', true);
    EXPECT_EQ(receiver.pictures(), "cdDEf");
    EXPECT_FALSE(receiver.has_gap());
}

TEST_F(Video, RepeatsWhatGotLostAlsoFromBeforeAChange) {
    relay.aim_at(0);
    show(0, 'a', true);
    show(0, 'b', false);
    ASSERT_EQ(receiver.pictures(), "ab");
    const auto lost = receiver.got.rbegin()->first;
    // Padding takes sequence numbers too, so from here on the distance between the stream's
    // numbers and the sent ones is greater by two.
    relay.pad();
    relay.pad();
    show(0, 'c', false);
    relay.aim_at(1);
    show(1, 'd', true);
    EXPECT_EQ(receiver.pictures(), "ab..cd");
    EXPECT_FALSE(receiver.has_gap());

    const auto before = receiver.got;
    // Removes `b`, both paddings and `c`. They were sent before the change of size, so the relay
    // has to find them by the numbering that was valid then. The request also names `lost + 99`,
    // which was never sent and must be ignored.
    for (int i = 0; i < 4; ++i)
        receiver.got.erase(static_cast<std::uint16_t>(lost + i));
    relay.repeat({relay.ssrc(),
                  {lost, static_cast<std::uint16_t>(lost + 1), static_cast<std::uint16_t>(lost + 2),
                   static_cast<std::uint16_t>(lost + 3), static_cast<std::uint16_t>(lost + 99)}});
    EXPECT_EQ(receiver.pictures(), "ab..cd");
    EXPECT_EQ(receiver.got.at(lost), before.at(lost));
}

TEST_F(Video, RepeatsAlsoAfterHoursWithoutAChange) {
    relay.aim_at(0);
    show(0, 'a', true);
    // More pictures than there are sequence numbers, so these wrap at least once. Clearing the
    // receiver each time keeps reused numbers from counting as duplicates.
    for (int i = 0; i < 100'000; ++i) {
        receiver.got.clear();
        show(0, 'b', false);
    }
    const auto last = receiver.got.begin()->first;
    receiver.got.clear();
    relay.repeat({relay.ssrc(), {last}});
    EXPECT_EQ(receiver.pictures(), "b");
}

TEST_F(Video, LeavesAGapWhereNothingCame) {
    relay.aim_at(0);
    show(0, 'a', true);
    show(0, 'x', false, /*is_lost=*/true);
    show(0, 'c', false);
    EXPECT_TRUE(receiver.has_gap()) << "else nobody would ask for it";
}

TEST_F(Video, ChoosesTheSizeThatFitsIntoTheLine) {
    const auto choose = [&](double line) {
        // Both sizes get a key frame first, so that a change can take effect. The smallest size is
        // paid for from the line before a larger one may use what is left. The choice is made anew
        // for each call, so the memory of a recent change has to outlive it.
        show(0, 'a', true);
        show(1, 'b', true);
        SizeChoice choice(relay, {}, now);
        const auto left = line - choice.take_smallest(line);
        choice.take_larger(left, now);
        choice.apply(now);
        return relay.aim();
    };
    EXPECT_EQ(choose(1'000'000), 1U);
    EXPECT_EQ(choose(300'000), 0U);
    EXPECT_EQ(choose(1'000'000), 0U) << "not at once, or sizes would come and go";
    now += 10s;
    EXPECT_EQ(choose(1'000'000), 1U);
    EXPECT_EQ(choose(50'000), std::nullopt) << "what is left is for sound";
}

} // namespace velmo::forwarding::test
