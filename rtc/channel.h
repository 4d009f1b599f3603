#pragma once
#include "rtc/library.h"
#include "rtc/peer_link.h"

#include <atomic>
#include <deque>

namespace velmo::rtc {

/// A data channel and what waits to be sent on it. Lives on the library's thread.
class Channel final : public webrtc::DataChannelObserver {
public:
    /// WAITING counts the bytes that were given to send() and not taken yet.
    Channel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel, PeerLink::Listener listener,
            std::atomic<std::size_t>& waiting);
    ~Channel() override;
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    void send(ByteView message, bool binary);

private:
    void OnStateChange() override;
    void OnMessage(const webrtc::DataBuffer& message) override;
    void OnBufferedAmountChange(std::uint64_t) override { pump(); }
    void pump();

    const ::rtc::scoped_refptr<webrtc::DataChannelInterface> m_channel;
    const int m_id;
    const PeerLink::Listener m_listener;
    std::deque<webrtc::DataBuffer> m_queue;
    std::atomic<std::size_t>& m_waiting;
    bool m_pumping = false;
};

} // namespace velmo::rtc
