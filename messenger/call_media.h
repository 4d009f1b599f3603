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

/// What people in a call see and hear: microphone, camera, shared screens and sound, and the devices for all
/// that. Devices can take long to answer: whatever asks them is an Operation.
namespace velmo {

class Messenger;

using VideoPicture = rtc::Picture;
using rtc::VideoKind;
/// The newest picture of one video in a call.
using CallVideo = rtc::Video;

/// A microphone, speaker or camera. Without an id it is whatever the system prefers.
struct MediaDevice {
    std::string id;
    std::string name;
    bool operator==(const MediaDevice&) const = default;
};

struct CallDevices {
    std::vector<MediaDevice> microphones;
    std::vector<MediaDevice> speakers;
    std::vector<MediaDevice> cameras;
    // What the user chose; none: the system's choice. It may be unplugged at the moment.
    std::optional<std::string> microphone;
    std::optional<std::string> speaker;
    std::optional<std::string> camera;
};

/// A screen or a window that can be shared.
struct ScreenSource {
    enum class Kind : std::uint8_t { Screen, Window };
    std::string id;
    std::string title;
    Kind kind = Kind::Screen;
    std::optional<VideoPicture> picture{};
};

/// Sizes are 1280, 1920, 2560 and 3840, rates 5, 15, 30 and 60.
using rtc::ScreenQuality;

/// A program that has sound to share.
struct SoundApp {
    std::uint32_t process = 0;
    std::string name;
    std::string icon; ///< the name of its icon; may be empty
    std::string path; ///< of the program; may be empty
    bool playing = false;
    bool operator==(const SoundApp&) const = default;
};

/// How the shared screens of a call travel; rtc::describe() tells it in one line.
using rtc::PeerStats;
using rtc::VideoStats;

namespace views {

/// Somebody's camera or shared screen, the user's own included. None while nothing comes from there.
std::shared_ptr<CallVideo> call_video(const Messenger& messenger, std::string_view peer, VideoKind kind);

Operation<CallDevices> call_devices(const Messenger& messenger);
/// Small pictures of them take longer.
Operation<std::vector<ScreenSource>> screen_sources(const Messenger& messenger, bool with_pictures);
/// Those that play something come first.
Operation<std::vector<SoundApp>> sound_apps(const Messenger& messenger);
ScreenQuality screen_quality(const Messenger& messenger);
/// By the people's ids in the call. Empty when there is nothing to tell.
Operation<std::map<std::string, PeerStats>> call_stats(const Messenger& messenger);

} // namespace views

namespace operations {

/// Also turns the microphone of the voice channel off or on while nobody else is there.
Operation<> set_microphone(Messenger& messenger, bool on);
/// Unsupported, with a text for people, when there is no camera that can be used.
Operation<> set_camera(Messenger& messenger, bool on);

/// Lets the others see a screen or a window in place of what they saw before. The quality is kept for later.
/// On Wayland the desktop asks the user what to share. Giving up there is no failure: nothing changes.
Operation<> share_screen(Messenger& messenger, std::string source, std::optional<ScreenQuality> quality = {});
Operation<> stop_sharing_screen(Messenger& messenger);

/// Lets the others hear what one program plays, with all that it started.
Operation<> share_sound_of(Messenger& messenger, std::uint32_t process);
/// The same with the program whose window is shared, or else with all but velmo.
Operation<> share_sound(Messenger& messenger);
Operation<> stop_sharing_sound(Messenger& messenger);

/// Opens or closes somebody's shared screen. Closed ones aren't sent here.
Operation<> watch_screen(Messenger& messenger, std::string peer, bool on);

/// How loud somebody is played, from 0 to 2. Kept for later calls with them.
Operation<> set_volume(Messenger& messenger, std::string peer, float volume);
/// The same for the sound that they share, from 0 to 1. Not kept.
Operation<> set_sound_volume(Messenger& messenger, std::string peer, float volume);

/// For this call and all later ones; none: the system's choice.
Operation<> choose_microphone(Messenger& messenger, std::optional<std::string> id);
Operation<> choose_speaker(Messenger& messenger, std::optional<std::string> id);
Operation<> choose_camera(Messenger& messenger, std::optional<std::string> id);

} // namespace operations
} // namespace velmo
