#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

/// Videos: incoming ones as the code that displays them reads them, and outgoing ones.
namespace velmo::rtc {

/// Four bytes per pixel in the order blue, green, red, 255; rows without gaps, from top to bottom.
struct Picture {
    int width = 0;
    int height = 0;
    Bytes pixels;
};

enum class VideoKind : std::uint8_t { Camera, Screen };

/// The quality of a shared screen: its longest side, and frames per second. A rate of five is meant for text.
struct ScreenQuality {
    int size = 1920;
    int rate = 30;
    bool operator==(const ScreenQuality&) const = default;
};

/// The latest picture of a video.
class Video {
public:
    virtual ~Video() = default;

    /// The area in which the picture will be shown.
    struct Room {
        int width = 0; ///< in pixels of the screen; 0 for the full picture
        int height = 0;
        bool covered = false; ///< the picture fills the area completely instead of fitting into it
    };
    struct Frame {
        std::shared_ptr<const Picture>
            picture;   ///< scaled down by halves as long as nobody would notice in that area
        int width = 0; ///< of the video itself
        int height = 0;
        std::uint64_t number = 0; ///< counts the frames received so far
    };
    /// Returns nothing if there is no frame newer than this number. Takes a few milliseconds, so don't call
    /// it on a window's own thread. Only one thread may call this at a time.
    virtual std::optional<Frame> newer_than(std::uint64_t number, Room room) = 0;
};

/// Generates the pictures of a video until destroyed.
class VideoFeed {
public:
    virtual ~VideoFeed() = default;
    /// Why no more pictures are coming; nothing while they do.
    virtual std::optional<std::string> failure() const { return std::nullopt; }
    /// Continues showing the same screen in another quality. Returns false if that isn't possible.
    virtual bool adapt(const ScreenQuality&) { return false; }
};

/// An outgoing video. It exists for as long as the call, and has pictures while it has a feed.
class LocalVideo {
public:
    explicit LocalVideo(VideoKind kind);
    ~LocalVideo();
    LocalVideo(const LocalVideo&) = delete;
    LocalVideo& operator=(const LocalVideo&) = delete;

    /// Replaces the current feed.
    void start(std::unique_ptr<VideoFeed> feed);
    /// Returns once the feed has ended.
    void stop();
    bool is_on() const;
    /// Changes the feed's quality; see VideoFeed::adapt().
    bool adapt(const ScreenQuality& quality);
    /// Why its feed produces no more pictures.
    std::optional<std::string> failure() const;

    /// The outgoing pictures, for the user's preview.
    std::shared_ptr<Video> preview() const;

    /// For feeds and links.
    class Track;
    Track& track() const { return *m_track; }

private:
    const std::shared_ptr<Track> m_track;
};

/// A grey picture with a bright bar that moves to the right, for testing calls without a camera. Width and
/// height must be even.
std::unique_ptr<VideoFeed> start_test_pattern(LocalVideo& video, int width, int height, int rate);
/// The first picture of the test pattern.
Picture test_picture(int width, int height);

} // namespace velmo::rtc
