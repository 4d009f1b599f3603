#pragma once
#include "rtc/library.h"
#include "rtc/peer_link.h"

#include <map>

namespace velmo::rtc {

/// By which ways a connection may go, beside the usual ones.
struct Ways {
    bool relay_only = false;
    /// Servers can be reached by it where nothing else gets through. Between PCs it hardly ever helps, and
    /// the library ends the program when something comes over it just after such a way was given up.
    bool tcp = false;
};

/// One connection of the library, with what all of them do alike: describe this side, take in what the other
/// side says about itself, and tell what comes of it. Everything happens on the library's thread.
class Connection : public webrtc::PeerConnectionObserver, public std::enable_shared_from_this<Connection> {
public:
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    virtual void close();
    void set_ice_servers(const std::vector<IceServer>& servers);
    void offer();
    /// Looks for another way to the other side, and offers it.
    void restart();
    /// Waits until the other side has described itself.
    void add_candidate(const IceCandidate& candidate);

protected:
    /// TARGET is where the log knows this connection's lines.
    explicit Connection(std::string_view target, Ways ways) : m_target(target), m_ways(ways) {}

    bool open(const std::vector<IceServer>& servers);
    webrtc::PeerConnectionInterface* library() const { return m_connection.get(); }
    /// Closes the connection for good.
    void fail(std::string_view what, const webrtc::RTCError& error);

    void answer();
    /// An offer of the other side takes the place of one that this side is making.
    void apply(webrtc::SdpType type, const std::string& sdp);
    bool is_negotiating() const;

    /// For the other side.
    virtual void described(SessionDescription description) = 0;
    virtual void found(IceCandidate candidate) = 0;
    /// The other side's description counts from now on.
    virtual void applied(webrtc::SdpType type) = 0;
    /// It makes no sense, and changes nothing.
    virtual void not_applied() {}
    virtual void failed() = 0;
    /// Changes the description of this side before anybody sees it.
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
    std::vector<IceCandidate> m_early;     ///< came before the description that they belong to
    std::map<std::size_t, bool> m_refused; ///< sections, as the other side last described them
    bool m_offering = false;               ///< an offer of ours is being made
    bool m_described = false;              ///< the other side has described itself
};

/// Does something on the library's thread, which keeps the connection alive until then.
template <class Link, class Work> void post(const std::shared_ptr<Link>& link, Work work) {
    Library::get().post([link, work = std::move(work)]() mutable { work(*link); });
}

} // namespace velmo::rtc
