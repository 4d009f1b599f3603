#pragma once
#include "rtc/library.h"
#include "rtc/peer_link.h"

#include <map>

namespace velmo::rtc {

/// Which optional paths a connection may use.
struct Ways {
    bool relay_only = false;
    /// Helps to reach servers when nothing else gets through. Between PCs it hardly ever helps, and the
    /// library ends the program if something arrives over such a path just after it was given up.
    bool tcp = false;
};

/// A connection of the library, with everything that all kinds have in common: creating this side's
/// description, applying the other side's, and reporting the results. Everything happens on the library's
/// thread.
class Connection : public webrtc::PeerConnectionObserver, public std::enable_shared_from_this<Connection> {
public:
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    virtual void close();
    void set_ice_servers(const std::vector<IceServer>& servers);
    void offer();
    /// Looks for another path to the other side and sends an offer for it.
    void restart();
    /// Kept until the other side's description has arrived.
    void add_candidate(const IceCandidate& candidate);

protected:
    /// `target` is the component under which this connection logs.
    explicit Connection(std::string_view target, Ways ways) : m_target(target), m_ways(ways) {}

    bool open(const std::vector<IceServer>& servers);
    webrtc::PeerConnectionInterface* library() const { return m_connection.get(); }
    /// Closes the connection for good.
    void fail(std::string_view what, const webrtc::RTCError& error);

    void answer();
    /// An offer from the other side replaces one that this side is making.
    void apply(webrtc::SdpType type, const std::string& sdp);
    bool is_negotiating() const;

    /// Sends this side's description to the other side.
    virtual void described(SessionDescription description) = 0;
    virtual void found(IceCandidate candidate) = 0;
    /// The other side's description has taken effect.
    virtual void applied(webrtc::SdpType type) = 0;
    /// The other side's description was invalid and has been ignored.
    virtual void not_applied() {}
    virtual void failed() = 0;
    /// Changes this side's description before anybody sees it.
    virtual std::string edited(std::string sdp) { return sdp; }

private:
    void describe(webrtc::SdpType type);
    bool revives(const webrtc::SessionDescriptionInterface& offer) const;
    void take_into_use(webrtc::SdpType type, std::unique_ptr<webrtc::SessionDescriptionInterface> made);

    void OnSignalingChange(webrtc::PeerConnectionInterface::SignalingState) override {}
    void OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel) override;
    void OnIceGatheringChange(webrtc::PeerConnectionInterface::IceGatheringState) override {}
    void OnIceCandidate(const webrtc::IceCandidateInterface* candidate) override;

    const std::string_view m_target;
    const Ways m_ways;
    ::rtc::scoped_refptr<webrtc::PeerConnectionInterface> m_connection;
    std::vector<IceCandidate> m_early; ///< arrived before their description
    /// Whether each section was rejected in the other side's last description.
    std::map<std::size_t, bool> m_refused;
    std::size_t m_offers = 0; ///< number of offers from the other side
    bool m_offering = false;  ///< we are creating an offer
    bool m_described = false; ///< the other side's description has arrived
};

/// Runs something on the library's thread, keeping the connection alive until then.
template <class Link, class Work> void post(const std::shared_ptr<Link>& link, Work work) {
    Library::get().post([link, work = std::move(work)]() mutable { work(*link); });
}

} // namespace velmo::rtc
