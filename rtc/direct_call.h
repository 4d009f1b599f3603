#pragma once
#include "core/identity.h"
#include "core/room.h"
#include "net/link_settings.h"
#include "rtc/ongoing_call.h"

#include <boost/asio/any_io_executor.hpp>

namespace velmo::rtc {

/// How many bits per second a shared screen of this quality may use.
int screen_budget(const ScreenQuality& quality);

struct CallSetup {
    std::string server; ///< the account server's full WebSocket address
    Room room;
    CallMedia media{};
    ScreenQuality quality{};
    /// Our account. Without it, we stay anonymous.
    std::optional<Identity> identity{};
    std::string name{};
    JoinProof sponsor{};           ///< asks the server for a relay
    std::filesystem::path files{}; ///< a folder that is used only for files received from others
    /// For reading and writing files; if there is none, the call's own threads are used.
    boost::asio::any_io_executor workers{};
    LinkSettings link{};
};

/// A direct connection between the PCs of up to four people.
class DirectCall final : public OngoingCall {
public:
    using Listener = CallListener;

    DirectCall(const boost::asio::any_io_executor& executor, CallSetup setup, Listener listener);
    ~DirectCall() override;
    DirectCall(const DirectCall&) = delete;
    DirectCall& operator=(const DirectCall&) = delete;

    void set_microphone(bool on) override;
    void write(std::string text) override;
    void screen_changed(ScreenQuality quality) override;
    void watch(std::string peer, bool on) override;
    void set_volume(std::string peer, double volume) override;
    void set_sound_volume(std::string peer, double volume) override;
    void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app = {}) override;
    void send_file(CallFile file) override;

    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const override;
    boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const override;

private:
    const std::shared_ptr<class CallTask> m_task;
};

} // namespace velmo::rtc
