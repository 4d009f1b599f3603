#pragma once
#include "core/identity.h"
#include "core/room.h"
#include "net/link_settings.h"
#include "rtc/call_report.h"
#include "rtc/call_stats.h"
#include "rtc/sound.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>

#include <functional>

namespace velmo::rtc {

/// What this side sends into a call. It is there before the call and may outlive it.
struct CallMedia {
    std::shared_ptr<LocalSound> microphone = std::make_shared<LocalSound>("velmo-mic");
    std::shared_ptr<LocalVideo> camera = std::make_shared<LocalVideo>(VideoKind::Camera);
    std::shared_ptr<LocalVideo> screen = std::make_shared<LocalVideo>(VideoKind::Screen);
};

/// The bits a second that a screen of this quality may take.
int screen_budget(const ScreenQuality& quality);

struct CallSetup {
    std::string server; ///< the account server's full WebSocket address
    Room room;
    CallMedia media{};
    ScreenQuality quality{};
    /// Who we are. Without it we stay nameless.
    std::optional<Identity> identity{};
    std::string name{};
    JoinProof sponsor{};                    ///< asks the server for a relay
    std::filesystem::path files{};          ///< the folder for what others send; theirs alone
    boost::asio::any_io_executor workers{}; ///< for reading and writing files; none: the call's own
    LinkSettings link{};
};

/// A call straight from PC to PC. It ends when this is destroyed, and only then: a lost connection is built
/// anew.
///
/// Every function may be called from any thread, and none waits: what they lead to comes as reports.
class DirectCall {
public:
    /// Called for one report after the other, on the executor's threads; also once more while the call ends.
    using Listener = std::function<void(CallReport)>;

    DirectCall(const boost::asio::any_io_executor& executor, CallSetup setup, Listener listener);
    ~DirectCall();
    DirectCall(const DirectCall&) = delete;
    DirectCall& operator=(const DirectCall&) = delete;

    void set_microphone(bool on);
    void write(std::string text);
    /// To be told whenever the screen of the call's media was started or stopped.
    void screen_changed(ScreenQuality quality);
    /// Looks at somebody's screen, or no more: then it isn't sent.
    void watch(std::string peer, bool on);
    /// How loud somebody is, from 0 to 2. It may be set before they are there.
    void set_volume(std::string peer, double volume);
    /// The same for what they share.
    void set_sound_volume(std::string peer, double volume);
    /// Shares sound in stereo, of a program when it has a name; none: no more.
    void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app = {});
    /// To everybody who is there now. It is complete once it can be read and everybody knows of it, and fails
    /// when that changes.
    void send_file(CallFile file);

    /// Somebody's pictures; none while none arrive.
    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const;
    /// How the shared screens travel, for each of the others. Takes up to half a second.
    boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const;

private:
    const std::shared_ptr<class CallTask> m_task;
};

} // namespace velmo::rtc
