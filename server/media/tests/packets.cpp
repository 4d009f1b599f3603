/*
 * Checks the readers and writers of the media server's wire formats, mostly with bytes and texts
 * written out by hand. A well-formed sample goes in and its fields must come out; then parts of it
 * are changed or cut off, and the reader must return nothing or leave a field unset. The stream
 * test instead feeds single packets and passes the time itself, so it never waits. The tests share
 * no state.
 */
#include "server/media/access_token.h"
#include "server/media/description.h"
#include "server/media/packet_stream.h"
#include "server/media/rtcp.h"
#include "server/media/stun.h"

#include <gtest/gtest.h>

namespace velmo::forwarding::test {

TEST(AccessTokens, AreRefusedWhenForgedOrExpired) {
    const AccessToken token{
        .issuer = "key", .room = "room", .identity = "anna", .name = "Anna", .expires = 1000};
    const auto text = token.sign("secret");
    // The moment of expiry no longer counts: a token that expires at 1000 is accepted at 999 and
    // refused at 1000.
    const auto read = AccessToken::read(text, "secret", 999);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->identity, "anna");
    EXPECT_EQ(read->room, "room");
    EXPECT_EQ(read->name, "Anna");
    EXPECT_FALSE(AccessToken::read(text, "secret", 1000)) << "expired";
    EXPECT_FALSE(AccessToken::read(text, "another", 999));
    const auto other =
        AccessToken{.issuer = "key", .room = "room", .identity = "ben", .expires = 1000}.sign("secret");
    // Both halves are genuine and made with the same secret: Ben's content up to the last dot,
    // Anna's signature after it. Only a signature that covers the content tells them apart.
    const auto mixed = other.substr(0, other.rfind('.')) + text.substr(text.rfind('.'));
    EXPECT_FALSE(AccessToken::read(mixed, "secret", 999)) << "with another one's signature";
    for (const auto* nonsense : {"", ".", "..", "a.b.c", "e30.e30."})
        EXPECT_FALSE(AccessToken::read(nonsense, "secret", 999)) << nonsense;
}

TEST(RtpPackets, AreReadWithEitherFormOfExtensions) {
    const ExtensionNumbers numbers{.mid = 4, .rid = 10, .level = 1, .transport = 3};
    // 0x90 is version 2 with the bit for extensions, 0xE0 the marker bit with payload type 96.
    // Sequence number, time and source follow.
    const Bytes start = {0x90, 0xE0, 0, 7, 0, 0, 0, 9, 0, 0, 0, 5};
    auto packet = start;
    // 0xBEDE announces the one-byte form, here with 3 words. A leading byte has the extension's
    // number in its upper half and its length minus one in the lower: 0x31 is number 3 with two
    // bytes. The upper bit of 0x85 is a flag, which leaves 5 as the level. The last zeros fill up
    // the word.
    const Bytes one_byte_form = {0xBE, 0xDE, 0, 3, 0x10, 0x85, 0x31, 1, 2, 0x40, '0', 0xA0, 'q', 0, 0, 0};
    packet.insert(packet.end(), one_byte_form.begin(), one_byte_form.end());
    packet.insert(packet.end(), {'h', 'i'});
    auto read = RtpPacket::read(packet, numbers);
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->marker);
    EXPECT_EQ(read->sequence, 7);
    EXPECT_EQ(read->timestamp, 9U);
    EXPECT_EQ(read->ssrc, 5U);
    EXPECT_EQ(read->level, 5);
    EXPECT_EQ(read->transport, 0x0102);
    EXPECT_EQ(read->mid, "0");
    EXPECT_EQ(read->rid, "q");
    EXPECT_EQ(text_of(read->payload), "hi");

    packet = start;
    // In the two-byte form, number and length have a byte each, and the length is the real one: 4,
    // 2 is number 4 with two bytes.
    const Bytes two_byte_form = {0x10, 0, 0, 2, 4, 2, 'a', 'b', 3, 2, 0, 9};
    packet.insert(packet.end(), two_byte_form.begin(), two_byte_form.end());
    read = RtpPacket::read(packet, numbers);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->mid, "ab");
    EXPECT_EQ(read->transport, 9);
    EXPECT_TRUE(read->payload.empty());

    // The header still promises 8 bytes of extensions, but only 5 are left.
    packet.resize(packet.size() - 3);
    EXPECT_FALSE(RtpPacket::read(packet, numbers)) << "cut off";
}

TEST(Vp8Headers, TellTheSizeOfAKeyFrame) {
    // With a long picture number, and those of the base layer and the layer; then a key frame of 640 x 360.
    const Bytes key_frame = {0x90, 0xE0, 0x81, 0x23, 7,    0,    0x10, 0,
                             0,    0x9D, 0x01, 0x2A, 0x80, 0x02, 0x68, 0x01};
    // The upper bit of 0x81 at index 2 makes the picture number two bytes long, so the base
    // layer's comes at 4. The frame starts at 6. Its width follows 9D 01 2A, low byte first: 0x80,
    // 0x02 is 0x0280, or 640.
    const auto header = Vp8Header::read(key_frame);
    EXPECT_EQ(header.key_frame_width, 640);
    EXPECT_EQ(header.picture_at, 2U);
    EXPECT_TRUE(header.long_picture);
    EXPECT_EQ(header.base_at, 4U);
    auto other = key_frame;
    // This bit is zero only in key frames.
    other[6] |= 1;
    EXPECT_EQ(Vp8Header::read(other).key_frame_width, 0);
    other = key_frame;
    other[0] = 0x80; // continues a frame
    EXPECT_EQ(Vp8Header::read(other).key_frame_width, 0);
}

TEST(RepeatRequests, AreReadBackWithAllSequenceNumbers) {
    // An entry on the wire names one packet and has a bit for each of the next 16. Across the
    // wrap, 65'535 and 3 are 5 and 9 after 65'530 and fit into its entry, but 20 and 500 need
    // further ones.
    const RepeatRequest request{9, {65'530, 65'535, 3, 20, 500}};
    const auto read = read_control(request.write());
    ASSERT_EQ(read.size(), 1U);
    EXPECT_EQ(std::get<RepeatRequest>(read[0]).ssrc, 9U);
    EXPECT_EQ(std::get<RepeatRequest>(read[0]).sequences, request.sequences);
}

TEST(Streams, RequestMissingPacketsUntilTheyAreTooOld) {
    Stream stream("", 64);
    const auto take = [&](std::uint16_t sequence, Time now) {
        stream.add(RtpPacket{.sequence = sequence}, {}, now);
    };
    const auto now = Clock::now();
    take(65'534, now);
    take(1, now);
    // The two between 65'534 and 1 are missing. They come sorted by plain number, not in the order
    // of sending.
    EXPECT_EQ(stream.missing(now).sequences, (std::vector<std::uint16_t>{0, 65'535}));
    EXPECT_TRUE(stream.missing(now).sequences.empty()) << "just asked";
    take(0, now);
    EXPECT_EQ(stream.missing(now + 1s).sequences, std::vector<std::uint16_t>{65'535});
    for (int i = 2; i < 100; ++i)
        stream.missing(now + i * 1s);
    EXPECT_TRUE(stream.missing(now + 200s).sequences.empty());
    // A packet that is no longer requested still counts as lost: of the four from 65'534 to 1,
    // three came.
    EXPECT_EQ(stream.report(now)->lost, 1U);
}

TEST(Descriptions, AreReadIntoTheTracksOfAMember) {
    const std::string offer =
        "v=0\r\na=fingerprint:sha-256 AB\r\n"
        "m=audio 9 UDP/TLS/RTP/SAVPF 111 0\r\na=ice-ufrag:name\r\na=mid:0\r\na=msid:call track\r\n"
        "a=sendonly\r\na=rtpmap:111 opus/48000/2\r\na=rtpmap:0 PCMU/8000\r\n"
        "a=extmap:3 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01\r\n"
        "a=ssrc:77 cname:x\r\n"
        "m=video 9 UDP/TLS/RTP/SAVPF 96\r\na=mid:1\r\na=msid:call film\r\na=rtpmap:96 VP8/90000\r\n"
        "a=rid:q send\r\na=rid:h send\r\n"
        "m=video 0 UDP/TLS/RTP/SAVPF 96\r\na=mid:2\r\na=inactive\r\na=rtpmap:96 VP8/90000\r\n";
    const auto read = MemberDescription::read(offer);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->name, "name");
    EXPECT_EQ(read->fingerprint, "sha-256 AB");
    ASSERT_EQ(read->sections.size(), 3U);
    EXPECT_EQ(read->sections[0].track, "track");
    EXPECT_EQ(read->sections[0].codec, 111);
    EXPECT_EQ(read->sections[0].extensions.transport, 3);
    EXPECT_EQ(read->sections[0].ssrc, 77U);
    EXPECT_EQ(read->sections[1].codec, 96);
    EXPECT_EQ(read->sections[1].rids, (std::vector<std::string>{"q", "h"}));

    // An answer needs a section for each one offered, so the third stays with port 0 but is left
    // out of the BUNDLE group. The options in the last argument go with the sections in order.
    const auto answer = write_answer({"server", "password", "sha-256 CD", "10.0.0.1", 7882}, 1, *read,
                                     {{.stereo = true, .quiet_pauses = true}, {}, {}});
    for (const auto* line :
         {"a=candidate:1 1 udp 2130706431 10.0.0.1 7882 typ host\r\n", "stereo=1", "usedtx=1",
          "a=simulcast:recv q;h\r\n", "a=group:BUNDLE 0 1\r\n", "\r\nm=video 0 "})
        EXPECT_NE(answer.find(line), answer.npos) << line << "\n" << answer;

    // Names are copied into our answer and must not contain anything else.
    for (const auto* line :
         {"m=nonsense 9\r\n", "m=audio 9\r\na=mid:0 1\r\n", "m=audio 9\r\n",
          "m=video 9\r\na=mid:0\r\na=rid:q;h send\r\n", "m=audio 9\r\na=mid:0\r\na=rtpmap:x opus/48000\r\n"})
        EXPECT_FALSE(MemberDescription::read(line)) << line;
}

TEST(BindingRequests, AreAnsweredOnlyWithThePassword) {
    // As sent by a client, but without the signature.
    Bytes packet = {0,  1,  0, 36, 0x21, 0x12, 0xA4, 0x42, 1,   2,   3,   4,   5,   6, 7, 8, 9, 10,
                    11, 12, 0, 6,  0,    7,    'u',  's',  ':', 'm', 'i', 'n', 'e', 0, 0, 8, 0, 20};
    // Adds the signature as 20 zeros. The packet now matches its length field: 36 is 12 for the
    // padded name and 24 for the signature with its head.
    packet.resize(packet.size() + 20);
    const auto request = BindingRequest::read(packet);
    ASSERT_TRUE(request);
    EXPECT_EQ(request->asked_name(), "us");
    EXPECT_FALSE(request->is_signed_with("password"));
    // Our own answers are signed the same way.
    const boost::asio::ip::udp::endpoint from(boost::asio::ip::make_address("10.0.0.1"), 99);
    const auto answer = request->answer(from, "password");
    EXPECT_EQ(answer.size(), 20U + 12 + 24 + 8);
    packet.resize(packet.size() - 1);
    EXPECT_FALSE(BindingRequest::read(packet));
}

} // namespace velmo::forwarding::test
