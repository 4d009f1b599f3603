/*
 * Merges the events of the meeting's room and of the peer link into one inbox, which their
 * callbacks fill and next() empties. next() handles what concerns the connection itself and
 * returns the rest to its caller. The first peer seen in the room leads to connect(), which
 * creates the link, and the link's own signals travel back through the room. The time limit counts
 * from m_heard, so whatever sets it gives the other side more time.
 */
#include "rtc/transfer_link.h"

#include "core/log.h"

namespace velmo::rtc {
namespace {

constexpr auto log_target = "velmo_rtc::transfer";
constexpr int channel = 0;

/// Four blocks may be on their way, and a message takes more memory than its content.
constexpr std::size_t most_unread = 4 << 20;
// Makes events without content count too: 16,384 of them reach the limit. Four full blocks, as 64
// pieces with headers, come to 1,065,472 bytes, about a quarter of it.
constexpr std::size_t overhead = 256;

} // namespace

class TransferLink::Inbox {
public:
    explicit Inbox(const net::asio::any_io_executor& executor) : m_events(executor) {}

    void put(Event event, std::size_t size) {
        m_events.push(std::move(event), size + overhead);
        if (m_events.size() > most_unread)
            m_events.close();
    }
    bool empty() const { return m_events.empty(); }
    auto next(net::Clock::time_point limit) { return m_events.pop_until(limit); }

private:
    net::Queue<Event> m_events;
};

// The callback shares ownership of the inbox instead of using this object. m_inbox must stay
// declared before m_signaling, because the callback copies it during construction.
TransferLink::TransferLink(const net::asio::any_io_executor& executor, Meeting meeting,
                           std::chrono::milliseconds patience)
    : m_server(std::move(meeting.server)), m_patience(patience), m_inbox(std::make_shared<Inbox>(executor)),
      m_signaling(
          executor, m_server, std::move(meeting.room), random_id(),
          [inbox = m_inbox](RoomEvent event, std::size_t size) { inbox->put(std::move(event), size); }) {}
TransferLink::~TransferLink() = default;

net::asio::awaitable<std::optional<PeerEvent>> TransferLink::next() {
    // Once the link exists, events of the room don't extend this limit.
    while (auto event = co_await m_inbox->next(m_heard + m_patience)) {
        if (const auto* of_room = std::get_if<RoomEvent>(&*event)) {
            if (!follow(*of_room))
                co_return std::nullopt;
            continue;
        }
        auto& of_link = std::get<PeerEvent>(*event);
        const auto is_news = follow(of_link);
        // Tests whether there is an answer at all, not what it is; false means that the event has
        // been dealt with.
        if (!is_news)
            co_return std::nullopt;
        if (*is_news)
            co_return std::move(of_link);
    }
    log::debug(log_target, "nothing heard, or too much");
    co_return std::nullopt;
}

bool TransferLink::has_next() const { return !m_inbox->empty(); }

// These three need the link, which exists once next() has returned an event.
void TransferLink::send_text(std::string text) { m_link->send_text(channel, std::move(text)); }
void TransferLink::send(std::vector<Bytes> messages) { m_link->send(channel, std::move(messages)); }
std::size_t TransferLink::waiting() const { return m_link->waiting(channel); }

/// False when the room can't help any more.
bool TransferLink::follow(const RoomEvent& event) {
    if (const auto* state = std::get_if<room_event::State>(&event))
        return state->state == RoomState::Connecting || state->state == RoomState::Joined;
    if (const auto* welcome = std::get_if<room_event::Welcome>(&event); welcome && !welcome->peers.empty())
        connect(welcome->peers.front());
    if (const auto* joined = std::get_if<room_event::PeerJoined>(&event))
        connect(joined->peer);
    // Before there is a link, nobody's departure matters; afterwards, only that of the other side.
    if (const auto* left = std::get_if<room_event::PeerLeft>(&event))
        return !m_link || left->peer != m_link->peer();
    if (const auto* signal = std::get_if<room_event::Signal>(&event)) {
        // Ensures that m_link exists below. If it already belongs to someone else, the signal is
        // ignored.
        connect(signal->from);
        if (signal->from == m_link->peer())
            m_link->receive(signal->payload);
    }
    return true;
}

std::optional<bool> TransferLink::follow(const PeerEvent& event) {
    using namespace peer_event;
    if (const auto* signal = std::get_if<Signal>(&event)) {
        m_signaling.send_signal(m_link->peer(), signal->payload);
        return false;
    }
    // Other ICE states may still recover, within the time limit.
    if (const auto* ice = std::get_if<IceState>(&event))
        return ice->state == IceState::Failed ? std::nullopt : std::optional(false);
    if (std::holds_alternative<Failed>(event))
        return std::nullopt;
    if (const auto* state = std::get_if<ChannelState>(&event)) {
        if (state->state == ChannelState::Closed)
            return std::nullopt;
        if (state->state != ChannelState::Open)
            return false;
    }
    m_heard = net::Clock::now();
    return true;
}

/// The first one who is there is the other side.
void TransferLink::connect(const std::string& peer) {
    if (m_link)
        return;
    // A peer who appears after 29 of 30 seconds still gets the full 30 to open the channel.
    m_heard = net::Clock::now();
    LinkConfig config{.own_id = m_signaling.peer(),
                      .peer_id = peer,
                      .ice_servers = {stun_server(m_server)},
                      .channels = {{"xfer", channel}}};
    m_link.emplace(std::move(config), [weak = std::weak_ptr(m_inbox)](PeerEvent event) {
        const auto* message = std::get_if<peer_event::Message>(&event);
        // Must be read before the event is moved into the inbox.
        const auto size = message ? message->content.size() : 0;
        if (const auto inbox = weak.lock())
            inbox->put(std::move(event), size);
    });
    if (m_link->makes_offers())
        m_link->offer();
}

} // namespace velmo::rtc
