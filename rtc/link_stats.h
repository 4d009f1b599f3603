#pragma once
#include "rtc/call_stats.h"

#include <api/peer_connection_interface.h>
#include <functional>

namespace velmo::rtc {

/// Counts the videos of this sender and this receiver, either of which may be null. `then` is called on the
/// library's thread.
void count_videos(webrtc::PeerConnectionInterface& connection,
                  ::rtc::scoped_refptr<webrtc::RtpSenderInterface> sender,
                  ::rtc::scoped_refptr<webrtc::RtpReceiverInterface> receiver,
                  std::function<void(LinkCount)> then);

/// Writes to the log how the sound of a connection's other side, PEER, arrives.
void log_incoming_sound(webrtc::PeerConnectionInterface& connection, std::string_view peer);

} // namespace velmo::rtc
