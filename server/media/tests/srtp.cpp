/*
 * Tests our `Srtp` against libsrtp, so that a mistake made alike in both our directions can't go
 * unnoticed. `OtherEnd` wraps a libsrtp session for one direction; packets it closes are opened by
 * ours and the reverse. The second test only opens: repeated, changed and shortened packets must
 * be refused without spoiling the genuine one that comes after them. Both ends must share the key,
 * and a session counts its packets, so the order of calls matters.
 */
#include "server/media/srtp.h"

#include "server/media/big_endian.h"

#include <gtest/gtest.h>

#include <srtp2/srtp.h>

namespace velmo::forwarding::test {

/// Another implementation of the protocol, with which ours must be compatible.
class OtherEnd {
public:
    // `way` decides the use: an outbound session is for close(), an inbound one for open(). The 30
    // bytes are a key of 16 and a salt of 14, as the default policies expect.
    OtherEnd(const Secret<30>& key, srtp_ssrc_type_t way) {
        srtp_init();
        srtp_policy_t policy{};
        srtp_crypto_policy_set_rtp_default(&policy.rtp);
        srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
        policy.ssrc.type = way;
        // The library wants a pointer to bytes that aren't const. It derives its own keys in
        // srtp_create(), so the copy is needed only until then.
        auto copy = key;
        policy.key = copy.data();
        policy.window_size = 1024;
        EXPECT_EQ(srtp_create(&m_session, &policy), srtp_err_status_ok);
    }
    ~OtherEnd() { srtp_dealloc(m_session); }
    OtherEnd(const OtherEnd&) = delete;
    OtherEnd& operator=(const OtherEnd&) = delete;

    Bytes close(Bytes packet) {
        // The library works in place: `size` goes in as the length of the plain packet and comes
        // back with the trailer included. The buffer must have room for that beforehand and is cut
        // to size afterwards.
        int size = static_cast<int>(packet.size());
        packet.resize(packet.size() + SRTP_MAX_TRAILER_LEN);
        const auto protect = is_control(packet) ? srtp_protect_rtcp : srtp_protect;
        EXPECT_EQ(protect(m_session, packet.data(), &size), srtp_err_status_ok);
        packet.resize(static_cast<std::size_t>(size));
        return packet;
    }
    std::optional<Bytes> open(Bytes packet) {
        int size = static_cast<int>(packet.size());
        const auto unprotect = is_control(packet) ? srtp_unprotect_rtcp : srtp_unprotect;
        if (unprotect(m_session, packet.data(), &size) != srtp_err_status_ok)
            return std::nullopt;
        packet.resize(static_cast<std::size_t>(size));
        return packet;
    }

private:
    srtp_t m_session = nullptr;
};

Bytes media_packet(std::uint16_t number) {
    // 0x91 means one contributing source and an extension, so the header has 24 bytes instead of
    // 12. Encryption must start only after these, at "sound".
    Bytes packet = {0x91, 96, 0, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0xBE, 0xDE, 0, 1, 0x10, 5, 0, 0};
    write_u16(packet, 2, number);
    packet.insert(packet.end(), {'s', 'o', 'u', 'n', 'd'});
    return packet;
}
const Bytes control_packet = {0x81, 201, 0, 2, 0, 0, 0, 9, 1, 2, 3, 4};

std::optional<Bytes> opened(Srtp& srtp, Bytes packet) {
    // The content may lie within `packet`, which ends with this call, so it is copied out.
    const auto content = srtp.open(packet);
    return content ? std::optional(Bytes(content->begin(), content->end())) : std::nullopt;
}

TEST(Srtp, WorksWithAnotherImplementation) {
    const auto key = Secret<30>::random();
    Srtp in(key), out(key);
    OtherEnd sender(key, ssrc_any_outbound), receiver(key, ssrc_any_inbound);
    // A packet carries only 16 bits of its number: 65'700 travels as 164. Both ends have to count
    // the cycles alike, or the signature doesn't match.
    const auto goes_both_ways = [&](const Bytes& packet) {
        EXPECT_EQ(opened(in, sender.close(packet)), packet);
        auto closed = packet;
        closed.resize(packet.size() + Srtp::room);
        const auto size = out.close(closed)->size();
        closed.resize(size);
        EXPECT_EQ(receiver.open(closed), packet);
    };
    // Covers two cycles, since packets only contain the end of their numbers, and loses some.
    for (std::uint32_t number = 60'000; number < 200'000; number += number % 100 == 0 ? 300 : 1)
        goes_both_ways(media_packet(static_cast<std::uint16_t>(number)));
    // The same content three times is no repetition, as each closed control packet gets an index
    // of its own.
    for (int i = 0; i < 3; ++i)
        goes_both_ways(control_packet);
}

TEST(Srtp, TakesNoPacketTwiceAndNoneThatWasChanged) {
    const auto key = Secret<30>::random();
    OtherEnd sender(key, ssrc_any_outbound);
    Srtp in(key);
    // Closed in the order of sending, so `next`, with number 0, already belongs to the sender's
    // second cycle. The receiver gets it before 65'535 and must then place that one in the first
    // cycle again.
    const auto early = sender.close(media_packet(65'000)), late = sender.close(media_packet(65'535)),
               next = sender.close(media_packet(0)), control = sender.close(control_packet);
    EXPECT_TRUE(opened(in, early));
    EXPECT_TRUE(opened(in, next)) << "before the one that it follows";
    EXPECT_TRUE(opened(in, late));
    EXPECT_TRUE(opened(in, control));
    for (const auto& packet : {early, late, next, control})
        EXPECT_FALSE(opened(in, packet)) << "again";

    const auto fresh = {sender.close(media_packet(7)), sender.close(control_packet)};
    for (const auto& packet : fresh) {
        // Flips one bit in each byte in turn, from the header to the end of the signature. A
        // refused packet must not mark its number as used, or the genuine one at the end would be
        // refused too.
        for (std::size_t i = 0; i < packet.size(); ++i) {
            auto changed = packet;
            changed[i] ^= 1;
            EXPECT_FALSE(opened(in, changed)) << i;
        }
        for (std::size_t size = 2; size < packet.size(); ++size)
            EXPECT_FALSE(opened(in, {packet.begin(), packet.begin() + static_cast<std::ptrdiff_t>(size)}));
        EXPECT_TRUE(opened(in, packet)) << "forged ones don't count";
    }
}

} // namespace velmo::forwarding::test
