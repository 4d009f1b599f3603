#pragma once
#include "core/room.h"
#include "net/link_settings.h"
#include "rtc/call_messages.h"
#include "rtc/ongoing_call.h"
#include "rtc/signaling_frames.h"

#include <boost/asio/any_io_executor.hpp>

namespace velmo::rtc {

struct ServerCallSetup {
    std::string server; ///< the account server's full WebSocket address
    Room room;
    CallMedia media{};
    ScreenQuality quality{};
    std::string name{}; ///< the name that the others see; may be empty
    JoinProof host{};   ///< proves that the call is ours
    LinkSettings link{};
};

/// A call of up to twenty people through a media server, which can't hear or see them.
class ServerCall final : public OngoingCall {
public:
    ServerCall(const boost::asio::any_io_executor& executor, ServerCallSetup setup, CallListener listener);
    ~ServerCall() override;
    ServerCall(const ServerCall&) = delete;
    ServerCall& operator=(const ServerCall&) = delete;

    void set_microphone(bool on) override;
    void camera_changed() override;
    void screen_changed(ScreenQuality quality) override;
    void watch(std::string peer, bool on) override;
    /// Also applies to what they share, until that has a volume of its own.
    void set_volume(std::string peer, double volume) override;
    void set_sound_volume(std::string peer, double volume) override;
    void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app = {}) override;
    /// Server calls have no chat.
    void write(std::string) override {}
    /// The others only understand captions.
    void tell(CallMessage message);

    void lock(bool locked) override;
    void remove(std::string peer) override;
    void end_for_everyone() override;

    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const override;
    /// Only direct calls know how well screens are transmitted.
    boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const override;

private:
    const std::shared_ptr<class ServerCallTask> m_task;
};

} // namespace velmo::rtc
