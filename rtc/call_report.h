#pragma once
#include "core/identity.h"
#include "rtc/room_state.h"
#include "rtc/video.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

/// What a call reports to its owner, in the order it happens. People are identified by their ids in the call
/// ("peer").
namespace velmo::rtc {

/// How many files a call can have, including our own. Any further ones from others are ignored.
constexpr int most_files = 200;

/// A file sent within a call.
struct CallFile {
    std::string id;
    std::string kind;
    std::string name; ///< the sender's name for it
    std::string mime;
    std::filesystem::path path; ///< its path on this PC
    std::uint64_t size = 0;
};

namespace call_report {

/// Our own id. In a direct call, it changes each time the connection was lost.
struct OwnId {
    std::string id;
};
/// The state of the connection to the others. In a call on the media server, it goes back to Connecting while
/// nobody can be heard.
struct Link {
    RoomState state;
};
/// Somebody is in the room, and is being connected. Only reported by direct calls.
struct PeerSeen {
    std::string peer;
};
/// Somebody is present and can be talked to.
struct PeerJoined {
    std::string peer;
};
struct PeerLeft {
    std::string peer;
};
/// Somebody has proved which account they have.
struct PeerVerified {
    std::string peer;
    AccountId account;
    std::string name;
};
/// This and the next one are only reported by server calls.
struct PeerName {
    std::string peer;
    std::string name;
};
struct Speaking {
    std::string peer;
    bool on;
};
struct PeerMic {
    std::string peer;
    bool on;
};
/// Reported five times a second.
struct Levels {
    float own;
    std::vector<std::pair<std::string, float>> peers;
};
struct Caption {
    std::string peer;
    std::string text; ///< empty: there is none any more
    std::int64_t line;
    bool final;
};
/// Somebody, or this side, started or stopped sharing a screen.
struct PeerScreen {
    std::string peer;
    bool on;
};
/// Somebody's pictures started or stopped arriving.
struct PeerVideo {
    std::string peer;
    VideoKind kind;
    bool on;
};
/// Somebody started watching our screen, or closed it.
struct PeerWatch {
    std::string peer;
    bool on;
};
struct PeerMusic {
    std::string peer;
    bool on;
    std::optional<std::string> app;
};
struct Chat {
    std::string peer;
    std::string id;
    std::string text;
    std::int64_t ts;
};
struct FileOffered {
    std::string peer;
    CallFile file;
};
struct FileProgress {
    std::string peer;
    std::string file;
    double progress;
};
/// A file has arrived, or has been sent to everybody.
struct FileComplete {
    std::string peer;
    CallFile file;
};
struct FileFailed {
    std::string peer;
    std::string file;
};
/// "files_full": further files are ignored; or a warning of the server, perhaps with a number of minutes or
/// seconds.
struct Notice {
    std::string reason;
    std::optional<std::int64_t> amount;
};
/// The host of a server call has locked or unlocked it.
struct Locked {
    bool on;
};
/// The server ended the call.
struct Closed {
    std::string reason;
};
/// The server doesn't let us in.
struct Refused {
    std::string reason;
};

} // namespace call_report

using CallReport =
    std::variant<call_report::OwnId, call_report::Link, call_report::PeerSeen, call_report::PeerJoined,
                 call_report::PeerLeft, call_report::PeerVerified, call_report::PeerName,
                 call_report::Speaking, call_report::PeerMic, call_report::Levels, call_report::Caption,
                 call_report::PeerScreen, call_report::PeerVideo, call_report::PeerWatch,
                 call_report::PeerMusic, call_report::Chat, call_report::FileOffered,
                 call_report::FileProgress, call_report::FileComplete, call_report::FileFailed,
                 call_report::Notice, call_report::Locked, call_report::Closed, call_report::Refused>;

/// Called for one report after the other on the executor's threads, possibly once more while the call ends.
using CallListener = std::function<void(CallReport)>;

} // namespace velmo::rtc
