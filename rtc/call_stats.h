#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

/// How well the shared screens of a call are transmitted.
namespace velmo::rtc {

/// One screen on its way to or from one person.
struct VideoStats {
    enum class Limit : std::uint8_t { None, AtBudget, Upload, Download, Connection, Processor };
    int width = 0;
    int height = 0;
    double frames = 0;                     ///< per second
    double bits = 0;                       ///< per second
    std::optional<double> expected_bits{}; ///< the maximum for this quality; set for the user's own screen
    std::string codec{};                   ///< as a media type; may be empty
    std::string implementation{};          ///< the encoder or decoder in use; may be empty
    std::string limitation{};              ///< "cpu", "bandwidth", "other" or empty
    Limit limit = Limit::None;             ///< what slows it down; set for the user's own screen
};

struct PeerStats {
    std::optional<VideoStats> incoming{};
    std::optional<VideoStats> outgoing{};
    bool closed = false; ///< they aren't watching the user's screen
};

/// One line for users, such as "1280×720 · 30 fps · 1.2 Mbit/s · VP8".
std::string describe(const VideoStats& stats);

/// The counters of a link.
struct VideoCount {
    VideoStats stats; ///< without its rates
    std::uint64_t bytes = 0;
    double target_bits = 0;
};
struct LinkCount {
    std::optional<VideoCount> incoming{};
    std::optional<VideoCount> outgoing{};
    bool closed = false;
};

/// Converts counters into rates, and finds out what limits a screen, which only shows over several counts.
class CallStats {
public:
    using Time = std::chrono::steady_clock::time_point;

    bool knows(const std::string& peer) const;
    /// Sets the first counters of newcomers, to which later ones are compared.
    void begin(std::map<std::string, LinkCount> counts, Time now);
    /// `budget`: how many bits per second the user's screen may use.
    std::map<std::string, PeerStats> update(std::map<std::string, LinkCount> counts,
                                            std::optional<int> budget, Time now);

private:
    struct Before {
        std::uint64_t bytes;
        Time time;
    };
    VideoStats rated(const std::string& peer, bool is_outgoing, VideoCount count, Time now);

    std::map<std::pair<std::string, bool>, Before> m_before;
    std::map<std::string, int> m_limited; ///< how many consecutive times somebody received too little
};

} // namespace velmo::rtc
