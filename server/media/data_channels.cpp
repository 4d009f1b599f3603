#include "server/media/data_channels.h"

#include "core/secret.h"
#include "server/media/big_endian.h"
#include "server/media/time.h"

#include <boost/asio/steady_timer.hpp>

#include <map>
#include <net/dcsctp/public/dcsctp_socket_factory.h>

namespace velmo::forwarding {

namespace {

/// The type of a message, by the protocol number sent with it.
enum Kind : std::uint32_t { Control = 50, Text = 51, Binary = 53 };
enum Order : std::uint8_t { Acknowledge = 2, Open = 3 };
enum ChannelType : std::uint8_t { Reliable = 0x00, WithoutRepeats = 0x81 };

constexpr std::size_t open_header = 12;
constexpr std::size_t most_channels = 16;
constexpr std::size_t most_unread = 1'000'000;

using DcSctpMilliseconds = dcsctp::DurationMs;

/// One of the library's timers. It may be destroyed while its expiry is queued on the loop.
class Alarm final : public dcsctp::Timeout {
public:
    using Ring = std::function<void(dcsctp::TimeoutID)>;
    Alarm(const boost::asio::any_io_executor& executor, std::shared_ptr<Ring> ring)
        : m_timer(executor), m_ring(std::move(ring)) {}

    void Start(DcSctpMilliseconds duration, dcsctp::TimeoutID id) override {
        m_timer.expires_after(std::chrono::milliseconds(*duration));
        m_timer.async_wait([id, weak = std::weak_ptr(m_ring)](boost::system::error_code error) {
            if (const auto ring = weak.lock(); ring && !error)
                (*ring)(id);
        });
    }
    void Stop() override { m_timer.cancel(); }

private:
    boost::asio::steady_timer m_timer;
    std::shared_ptr<Ring> m_ring;
};

} // namespace

class DataChannels::Association final : public dcsctp::DcSctpSocketCallbacks {
public:
    Association(const boost::asio::any_io_executor& executor, Handlers handlers)
        : m_executor(executor), m_handlers(std::move(handlers)),
          m_ring(
              std::make_shared<Alarm::Ring>([this](dcsctp::TimeoutID id) { m_socket->HandleTimeout(id); })) {
        dcsctp::DcSctpOptions options;
        options.max_message_size = largest_message;
        options.max_receiver_window_buffer_size = most_unread;
        options.max_send_buffer_size = most_unread;
        m_socket = dcsctp::DcSctpSocketFactory().Create("", *this, nullptr, options);
        m_socket->Connect();
    }

    void receive(ByteView packet) { m_socket->ReceivePacket({packet.data(), packet.size()}); }

    void open(std::string_view label, bool reliable) {
        const auto stream = m_next_stream;
        m_next_stream += 2;
        m_channels.insert_or_assign(std::string(label), Channel{stream, reliable});
        Bytes order(open_header);
        order[0] = Open;
        order[1] = reliable ? Reliable : WithoutRepeats;
        write_u16(order, 8, static_cast<std::uint16_t>(label.size()));
        order.insert(order.end(), label.begin(), label.end());
        send({stream, true}, Control, std::move(order));
    }

    void send(std::string_view label, std::string_view message) {
        if (const auto channel = m_channels.find(label); channel != m_channels.end())
            send(channel->second, Binary, Bytes(message.begin(), message.end()));
    }

private:
    struct Channel {
        std::uint16_t stream;
        bool reliable;
    };

    void send(Channel channel, Kind kind, Bytes message) {
        dcsctp::SendOptions options;
        options.unordered = dcsctp::IsUnordered(!channel.reliable);
        if (!channel.reliable)
            options.max_retransmissions = 0;
        m_socket->Send(
            dcsctp::DcSctpMessage(dcsctp::StreamID(channel.stream), dcsctp::PPID(kind), std::move(message)),
            options);
    }

    /// The other side opens a channel. Any other instructions need no answer.
    void obey(std::uint16_t stream, ByteView order) {
        if (order.size() < open_header || order[0] != Open || m_channels.size() >= most_channels)
            return;
        const auto label = order.subspan(open_header);
        const bool reliable = (order[1] & 0x7F) == Reliable;
        m_channels.insert_or_assign(
            std::string(text_of(label.first(std::min<std::size_t>(read_u16(order, 8), label.size())))),
            Channel{stream, reliable});
        send({stream, true}, Control, {Acknowledge});
    }

    void OnMessageReceived(dcsctp::DcSctpMessage message) override {
        const auto payload = message.payload();
        if (*message.ppid() == Control)
            return obey(*message.stream_id(), {payload.data(), payload.size()});
        for (const auto& [label, channel] : m_channels)
            if (channel.stream == *message.stream_id())
                return m_handlers.received(label,
                                           {reinterpret_cast<const char*>(payload.data()), payload.size()});
    }

    dcsctp::SendPacketStatus SendPacketWithStatus(rtc::ArrayView<const std::uint8_t> packet) override {
        m_handlers.send({packet.data(), packet.size()});
        return dcsctp::SendPacketStatus::kSuccess;
    }
    std::unique_ptr<dcsctp::Timeout> CreateTimeout(webrtc::TaskQueueBase::DelayPrecision) override {
        return std::make_unique<Alarm>(m_executor, m_ring);
    }
    dcsctp::TimeMs TimeMillis() override {
        return dcsctp::TimeMs(
            std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count());
    }
    std::uint32_t GetRandomInt(std::uint32_t low, std::uint32_t high) override {
        return low + read_u32(random_bytes<4>(), 0) % (high - low);
    }
    void OnError(dcsctp::ErrorKind, absl::string_view) override {}
    void OnAborted(dcsctp::ErrorKind, absl::string_view) override {}
    void OnConnected() override {}
    void OnClosed() override {}
    void OnConnectionRestarted() override {}
    void OnStreamsResetFailed(rtc::ArrayView<const dcsctp::StreamID>, absl::string_view) override {}
    void OnStreamsResetPerformed(rtc::ArrayView<const dcsctp::StreamID>) override {}
    void OnIncomingStreamsReset(rtc::ArrayView<const dcsctp::StreamID>) override {}

    boost::asio::any_io_executor m_executor;
    Handlers m_handlers;
    std::shared_ptr<Alarm::Ring> m_ring;
    std::map<std::string, Channel, std::less<>> m_channels;
    std::uint16_t m_next_stream = 1; ///< ours are odd
    std::unique_ptr<dcsctp::DcSctpSocketInterface> m_socket;
};

DataChannels::DataChannels(const boost::asio::any_io_executor& executor, Handlers handlers)
    : m_association(std::make_unique<Association>(executor, std::move(handlers))) {}
DataChannels::~DataChannels() = default;

void DataChannels::receive(ByteView packet) { m_association->receive(packet); }
void DataChannels::open(std::string_view label, bool reliable) { m_association->open(label, reliable); }
void DataChannels::send(std::string_view label, std::string_view message) {
    m_association->send(label, message);
}

} // namespace velmo::forwarding
