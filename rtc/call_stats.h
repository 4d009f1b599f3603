#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

/// How well the shared screens of a call travel.
namespace velmo::rtc {

/// One screen on its way to or from one person.
struct VideoStats {
    enum class Limit : std::uint8_t { None, AtBudget, Upload, Download, Connection, Processor };
    int width = 0;
    int height = 0;
    double frames = 0;                     ///< a second
    double bits = 0;                       ///< a second
    std::optional<double> expected_bits{}; ///< as many as the quality may take; for what the user sends
    std::string codec{};                   ///< as a media type; may be empty
    std::string implementation{};          ///< who does the work; may be empty
    std::string limitation{};              ///< "cpu", "bandwidth", "other" or empty
    Limit limit = Limit::None;             ///< for what the user sends: where it is held up
};

struct PeerStats {
    std::optional<VideoStats> incoming{};
    std::optional<VideoStats> outgoing{};
    bool closed = false; ///< they don't look at the user's screen
};

/// One line for people, such as "1280×720 · 30 fps · 1.2 Mbit/s · VP8".
std::string describe(const VideoStats& stats);

/// What a link counts.
struct VideoCount {
    VideoStats stats; ///< without its rate
    std::uint64_t bytes = 0;
    double target_bits = 0;
};
struct LinkCount {
    std::optional<VideoCount> incoming{};
    std::optional<VideoCount> outgoing{};
    bool closed = false;
};

/// Turns counts into rates, and finds out what holds a screen up: that shows only over several counts.
class CallStats {
public:
    using Time = std::chrono::steady_clock::time_point;

    bool knows(const std::string& peer) const;
    /// The first counts of newcomers, which later ones are compared with.
    void begin(std::map<std::string, LinkCount> counts, Time now);
    /// BUDGET: the bits a second that the user's screen may take.
    std::map<std::string, PeerStats> take(std::map<std::string, LinkCount> counts, std::optional<int> budget,
                                          Time now);

private:
    struct Before {
        std::uint64_t bytes;
        Time time;
    };
    VideoStats rated(const std::string& peer, bool is_outgoing, VideoCount count, Time now);

    std::map<std::pair<std::string, bool>, Before> m_before;
    std::map<std::string, int> m_limited; ///< how many times in a row somebody got too little
};

} // namespace velmo::rtc
