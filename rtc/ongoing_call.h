#pragma once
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

/// What this side sends into a call. It is there before the call and may outlive it.
struct CallMedia {
    std::shared_ptr<LocalSound> microphone = std::make_shared<LocalSound>("velmo-mic");
    std::shared_ptr<LocalVideo> camera = std::make_shared<LocalVideo>(VideoKind::Camera);
    std::shared_ptr<LocalVideo> screen = std::make_shared<LocalVideo>(VideoKind::Screen);
};

/// Called for one report after the other, on the executor's threads; also once more while the call ends.
using CallListener = std::function<void(CallReport)>;

/// A call that this side is in, whichever way it takes. It ends when this is destroyed, and only then: a lost
/// connection is built anew.
///
/// Every function may be called from any thread, and none waits: what they lead to comes as reports.
class OngoingCall {
public:
    virtual ~OngoingCall() = default;

    virtual void set_microphone(bool on) = 0;
    virtual void write(std::string text) = 0;
    /// To be told whenever the camera of the call's media was started or stopped.
    virtual void camera_changed() {}
    /// The same for its screen.
    virtual void screen_changed(ScreenQuality quality) = 0;
    /// Looks at somebody's screen, or no more: then it isn't sent.
    virtual void watch(std::string peer, bool on) = 0;
    /// How loud somebody is, from 0 to 2. It may be set before they are there.
    virtual void set_volume(std::string peer, double volume) = 0;
    /// The same for what they share.
    virtual void set_sound_volume(std::string peer, double volume) = 0;
    /// Shares sound in stereo, of a program when it has a name; none: no more.
    virtual void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) = 0;
    /// To everybody who is there now. It is complete once it can be read and everybody knows of it, and fails
    /// when that changes. Only calls from PC to PC carry files.
    virtual void send_file(CallFile) {}

    // For the host of a call on the media server. While the server can't be reached, they wait.
    virtual void lock(bool) {}
    virtual void remove(std::string) {} ///< somebody, by their id in the call
    virtual void end_for_everyone() {}

    /// Somebody's pictures; none while none arrive.
    virtual std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const = 0;
    /// How the shared screens travel, for each of the others. Takes up to half a second, and may outlive the
    /// call.
    virtual boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const = 0;
};

} // namespace velmo::rtc
