#include "rtc/channel.h"

namespace velmo::rtc {
namespace {

/// The rest is kept here.
constexpr std::uint64_t most_buffered = 0xfffff;

} // namespace

Channel::Channel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel, PeerLink::Listener listener,
                 std::atomic<std::size_t>& waiting)
    : m_channel(std::move(channel)), m_id(m_channel->id()), m_listener(std::move(listener)),
      m_waiting(waiting) {
    m_channel->RegisterObserver(this);
}

Channel::~Channel() {
    m_channel->UnregisterObserver();
    m_channel->Close();
}

void Channel::send(ByteView message, bool binary) {
    m_queue.emplace_back(::rtc::CopyOnWriteBuffer(message.data(), message.size()), binary);
    pump();
}

void Channel::OnStateChange() {
    const auto state = m_channel->state();
    m_listener(peer_event::ChannelState{m_id, static_cast<peer_event::ChannelState::State>(state)});
    pump();
}

void Channel::OnMessage(const webrtc::DataBuffer& message) {
    const ByteView content(message.data.cdata(), message.size());
    m_listener(peer_event::Message{m_id, Bytes(content.begin(), content.end()), message.binary});
}

/// The channel reports each message while it is still accepting it, which must not start another round.
void Channel::pump() {
    if (std::exchange(m_pumping, true))
        return;
    const bool was_empty = m_queue.empty();
    while (!m_queue.empty() && m_channel->buffered_amount() <= most_buffered &&
           m_channel->Send(m_queue.front())) {
        m_waiting -= m_queue.front().size();
        m_queue.pop_front();
    }
    m_pumping = false;
    if (m_queue.empty() && !was_empty)
        m_listener(peer_event::Drained{m_id});
}

} // namespace velmo::rtc
