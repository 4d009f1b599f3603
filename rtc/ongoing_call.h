#pragma once
#include "rtc/call_messages.h"
#include "rtc/call_report.h"
#include "rtc/call_stats.h"
#include "rtc/sound.h"
#include "rtc/video.h"

#include <boost/asio/awaitable.hpp>

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace velmo::rtc {

/// What this side sends into a call. Created before the call, and may outlive it.
struct CallMedia {
    std::shared_ptr<LocalSound> microphone = std::make_shared<LocalSound>("velmo-mic");
    std::shared_ptr<LocalVideo> camera = std::make_shared<LocalVideo>(VideoKind::Camera);
    std::shared_ptr<LocalVideo> screen = std::make_shared<LocalVideo>(VideoKind::Screen);
};

/// A call that this side is in, whichever route it uses. It ends only when this object is destroyed: a lost
/// connection is re-established.
///
/// All functions can be called from any thread, and none blocks; their results arrive as reports.
class OngoingCall {
public:
    virtual ~OngoingCall() = default;

    virtual void set_microphone(bool on) = 0;
    /// Server calls have no chat.
    virtual void write(std::string) {} // NOLINT: direct calls move it
    /// Call this whenever the camera in the call's media was started or stopped.
    virtual void camera_changed() {}
    /// The same for the screen.
    virtual void screen_changed(ScreenQuality quality) = 0;
    /// Starts or stops watching somebody's screen. A screen that isn't watched isn't transmitted.
    virtual void watch(std::string peer, bool on) = 0;
    /// Sets how loud somebody is played, from 0 to 2. Can be set before they join.
    virtual void set_volume(std::string peer, double volume) = 0;
    /// The same for what they share.
    virtual void set_sound_volume(std::string peer, double volume) = 0;
    /// Shares sound in stereo, together with the name of its program if it has one. Null stops it.
    virtual void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app = {}) = 0;
    /// Sends a file to everybody who is present now. The file is complete here as long as it can be read, and
    /// reported as failed otherwise. Only direct calls support files.
    virtual void send_file(CallFile) {} // NOLINT: direct calls move it
    /// Sends a message to everybody in a server call, where only captions are understood.
    virtual void tell(CallMessage) {} // NOLINT: server calls move it

    // For the host of a server call. While the server can't be reached, these requests wait.
    virtual void lock(bool) {}
    /// Removes a participant by their id in the call.
    virtual void remove(std::string) {} // NOLINT: server calls move it
    virtual void end_for_everyone() {}

    /// Somebody's pictures; null while none are arriving.
    virtual std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const = 0;
    /// How well the shared screens are transmitted, for each of the others. Takes up to half a second, and
    /// may outlive the call. Only direct calls know it.
    virtual boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const {
        co_return std::map<std::string, PeerStats>();
    }
};

} // namespace velmo::rtc
