#pragma once
#include "messenger/operation.h"
#include "rtc/call_stats.h"
#include "rtc/video.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What people see and hear in a call: microphone, camera, shared screens and sound, and the devices for
/// them. Devices may take long to respond, so everything that uses them is an Operation.
namespace velmo {

class Messenger;

using VideoPicture = rtc::Picture;
using rtc::VideoKind;
/// The latest picture of a video in a call.
using CallVideo = rtc::Video;

/// A microphone, speaker or camera. Without an id, it stands for the system's default.
struct MediaDevice {
    std::string id;
    std::string name;
    bool operator==(const MediaDevice&) const = default;
};

struct CallDevices {
    std::vector<MediaDevice> microphones;
    std::vector<MediaDevice> speakers;
    std::vector<MediaDevice> cameras;
    // the user's choice; nothing: the system's default. The device may currently be unplugged.
    std::optional<std::string> microphone;
    std::optional<std::string> speaker;
    std::optional<std::string> camera;
};

/// A screen or window that can be shared.
struct ScreenSource {
    enum class Kind : std::uint8_t { Screen, Window };
    std::string id;
    std::string title;
    Kind kind = Kind::Screen;
    std::optional<VideoPicture> picture{};
};

/// Sizes are 1280, 1920, 2560 and 3840, rates 5, 15, 30 and 60.
using rtc::ScreenQuality;

/// A program whose sound can be shared.
struct SoundApp {
    std::uint32_t process = 0;
    std::string name;
    std::string icon; ///< the name of the program's icon; may be empty
    std::string path; ///< the path of the program; may be empty
    bool playing = false;
    bool operator==(const SoundApp&) const = default;
};

/// Statistics about the shared screens of a call; rtc::describe() formats them as one line.
using rtc::PeerStats;
using rtc::VideoStats;

namespace views {

/// The video of somebody's camera or shared screen, including the user's own. Null while there is none.
std::shared_ptr<CallVideo> call_video(const Messenger& messenger, std::string_view peer, VideoKind kind);

Operation<CallDevices> call_devices(const Messenger& messenger);
/// Takes longer with small pictures of the screens and windows.
Operation<std::vector<ScreenSource>> screen_sources(const Messenger& messenger, bool with_pictures);
/// Programs that are currently playing sound come first.
Operation<std::vector<SoundApp>> sound_apps(const Messenger& messenger);
ScreenQuality screen_quality(const Messenger& messenger);
/// Keyed by the participants' ids in the call. Empty if there is nothing to report.
Operation<std::map<std::string, PeerStats>> call_stats(const Messenger& messenger);

} // namespace views

namespace operations {

/// Also switches the microphone of a voice channel while nobody else is there.
Operation<> set_microphone(Messenger& messenger, bool on);
/// Fails with Unsupported, and a text for users, if there is no usable camera.
Operation<> set_camera(Messenger& messenger, bool on);

/// Shares a screen or window, replacing the one shared before. The quality is remembered. On Wayland, the
/// desktop asks the user what to share; cancelling that isn't an error and changes nothing.
Operation<> share_screen(Messenger& messenger, std::string source, std::optional<ScreenQuality> quality = {});
Operation<> stop_sharing_screen(Messenger& messenger);

/// Shares the sound of one program, including any programs that it started.
Operation<> share_sound_of(Messenger& messenger, std::uint32_t process);
/// Shares the sound of the program whose window is being shared; otherwise all sound except velmo's own.
Operation<> share_sound(Messenger& messenger);
Operation<> stop_sharing_sound(Messenger& messenger);

/// Opens or closes somebody's shared screen. A closed one isn't transmitted to this PC.
Operation<> watch_screen(Messenger& messenger, std::string peer, bool on);

/// Sets how loud somebody is played, from 0 to 2. Remembered for later calls with them.
Operation<> set_volume(Messenger& messenger, std::string peer, float volume);
/// Sets how loud the sound shared by somebody is played, from 0 to 1. Not remembered.
Operation<> set_sound_volume(Messenger& messenger, std::string peer, float volume);

/// Applies to this call and all later ones; nothing: the system's default.
Operation<> choose_microphone(Messenger& messenger, std::optional<std::string> id);
Operation<> choose_speaker(Messenger& messenger, std::optional<std::string> id);
Operation<> choose_camera(Messenger& messenger, std::optional<std::string> id);

} // namespace operations
} // namespace velmo
