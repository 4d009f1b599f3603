#pragma once
#include "rtc/library.h"
#include "rtc/peer_link.h"

#include <atomic>
#include <deque>

namespace velmo::rtc {

/// A data channel with its queue of outgoing messages. Used on the library's thread.
class Channel final : public webrtc::DataChannelObserver {
public:
    /// `waiting` counts the bytes that were passed to send() but not accepted yet.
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
