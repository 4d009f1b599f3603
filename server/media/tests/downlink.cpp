#include "server/media/downlink.h"

#include "server/media/big_endian.h"
#include "server/media/quiet_library.h"

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

namespace velmo::forwarding::test {

/// A line whose packets go nowhere. What its member reports is made up.
class LineTest : public testing::Test {
protected:
    void SetUp() override { quiet_library(); }

    /// Sends so many packets, and lets time pass.
    void send(int count) {
        for (int i = 0; i < count; ++i) {
            Bytes packet(1000);
            line.send(packet);
        }
        m_sent = static_cast<std::uint16_t>(m_sent + count);
        m_now += 300ms;
    }
    /// The member says of the last packets whether they arrived.
    void report(std::uint16_t count, bool arrived) { report_on(m_sent, count, arrived); }
    /// And of some that nobody knows any more.
    void report_on_forgotten() { report_on(static_cast<std::uint16_t>(m_sent - 20'000), 10, true); }

    std::int64_t rate() const { return line.rate(m_now); }

    boost::asio::io_context loop;
    std::unique_ptr<UdpPort> port =
        UdpPort::open(loop.get_executor(), boost::asio::ip::address_v4::loopback(), 0).value();
    Certificate certificate;
    Transport transport{*port, certificate, {}};
    Downlink line{transport};

private:
    void report_on(std::uint16_t last, std::uint16_t count, bool arrived) {
        Bytes bytes(20 + 2 + (arrived ? count : 0));
        bytes[0] = 0x8F;
        bytes[1] = 205;
        write_u32(bytes, 4, 1);
        write_u32(bytes, 8, 1);
        write_u16(bytes, 12, static_cast<std::uint16_t>(last - count + 1));
        write_u16(bytes, 14, count);
        const auto base =
            std::chrono::duration_cast<std::chrono::milliseconds>(m_now.time_since_epoch()) / 64ms;
        write_u32(bytes, 16, static_cast<std::uint32_t>(base) << 8 | m_reports++);
        write_u16(bytes, 20, static_cast<std::uint16_t>((arrived ? 1 << 13 : 0) | count)); // a run of them
        bytes.resize((bytes.size() + 3) / 4 * 4);
        write_u16(bytes, 2, static_cast<std::uint16_t>(bytes.size() / 4 - 1));
        line.on(ArrivalReport{bytes}, m_now);
        line.tick(m_now);
    }

    std::uint16_t m_sent = 0;
    std::uint8_t m_reports = 0;
    Time m_now = Clock::now();
};

TEST_F(LineTest, LimitsWhatIsSentAgain) {
    std::size_t repeated = 0;
    for (int i = 0; i < 10'000; ++i)
        repeated += line.may_repeat(1000) ? 1000 : 0;
    EXPECT_GT(repeated, 10'000U);
    EXPECT_LT(static_cast<std::int64_t>(repeated) * 8, rate() / 2);
}

TEST_F(LineTest, ForgetsAJamWithoutFurtherReports) {
    for (int i = 0; i < 5; ++i) {
        send(100);
        report(100, false);
    }
    const auto jammed = rate();
    EXPECT_LT(jammed, 500'000);
    for (int i = 0; i < 10; ++i) {
        send(100);
        report_on_forgotten();
    }
    EXPECT_GT(rate(), 2 * jammed);
}

TEST_F(LineTest, TriesNothingWhilePacketsWaitLongerAndLonger) {
    send(100);
    report(100, true);
    const auto before = rate();
    for (int i = 0; i < 10; ++i) {
        send(100);
        report(100, true); // each of them 300 ms later than the last
    }
    EXPECT_LT(rate(), before * 3 / 4);
}

} // namespace velmo::forwarding::test
