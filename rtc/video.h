#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

/// Moving pictures: those that come in, as whoever shows them reads them, and those that go out.
namespace velmo::rtc {

/// Four bytes a pixel in the order blue, green, red, 255, rows without gaps, the right way up.
struct Picture {
    int width = 0;
    int height = 0;
    Bytes pixels;
};

enum class VideoKind : std::uint8_t { Camera, Screen };

/// How much of a shared screen goes out: its longest side, and frames a second. Five are meant for texts.
struct ScreenQuality {
    int size = 1920;
    int rate = 30;
    bool operator==(const ScreenQuality&) const = default;
};

/// The newest picture of one video.
class Video {
public:
    virtual ~Video() = default;

    /// Where the picture is to appear.
    struct Room {
        int width = 0; ///< in pixels of the screen; 0 for the whole picture
        int height = 0;
        bool covered = false; ///< the picture covers all of it, or else fits into it
    };
    struct Frame {
        std::shared_ptr<const Picture>
            picture;   ///< halved as often as nobody sees the difference in that room
        int width = 0; ///< of the video itself
        int height = 0;
        std::uint64_t number = 0; ///< how many had come
    };
    /// None while there is nothing newer than the frame of that number. Takes some milliseconds: not for a
    /// window's own thread. One thread at a time may call this.
    virtual std::optional<Frame> newer_than(std::uint64_t number, Room room) = 0;
};

/// Makes the pictures of a video until it is destroyed.
class VideoFeed {
public:
    virtual ~VideoFeed() = default;
    /// Why no more pictures come; none as long as they do.
    virtual std::optional<std::string> failure() const { return std::nullopt; }
    /// Shows the same screen in another quality from now on. False when it can't.
    virtual bool adapt(const ScreenQuality&) { return false; }
};

/// A video that goes out. It is there for as long as a call lasts, and has pictures while it has a feed.
class LocalVideo {
public:
    explicit LocalVideo(VideoKind kind);
    ~LocalVideo();
    LocalVideo(const LocalVideo&) = delete;
    LocalVideo& operator=(const LocalVideo&) = delete;

    /// Shows what this feed makes instead of what another one made.
    void start(std::unique_ptr<VideoFeed> feed);
    /// Returns when the feed has ended.
    void stop();
    bool is_on() const;
    /// The same as its feed's.
    bool adapt(const ScreenQuality& quality);
    /// Why its feed makes no more pictures.
    std::optional<std::string> failure() const;

    /// What goes out, for the user to see.
    std::shared_ptr<Video> preview() const;

    /// For feeds and links.
    class Track;
    Track& track() const { return *m_track; }

private:
    const std::shared_ptr<Track> m_track;
};

/// A grey picture with a bright bar that wanders to the right, for trying calls without a camera. Width and
/// height are even.
std::unique_ptr<VideoFeed> start_test_pattern(LocalVideo& video, int width, int height, int rate);
/// Its first picture.
Picture test_picture(int width, int height);

} // namespace velmo::rtc
