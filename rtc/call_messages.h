#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

/// The messages that people in a call exchange besides sound and pictures.
namespace velmo::rtc::call_message {

struct Chat {
    std::string id;
    std::string text;
    std::int64_t ts = 0; ///< by the sender's clock, in milliseconds since 1970
    bool operator==(const Chat&) const = default;
};
/// The sender is sharing a screen.
struct Screen {
    bool on = false;
    bool operator==(const Screen&) const = default;
};
/// The sender is watching the screen that we share.
struct Watch {
    bool on = false;
    bool operator==(const Watch&) const = default;
};
/// The features that the sender supports.
struct Caps {
    std::optional<bool> music{}; ///< receiving shared sound
    bool operator==(const Caps&) const = default;
};
/// The sender is sharing the sound of a program.
struct Music {
    bool on = false;
    std::optional<std::string> app{};
    bool operator==(const Music&) const = default;
};
struct Mic {
    bool on = false;
    bool operator==(const Mic&) const = default;
};
/// What the sender is saying, as text. A line is sent repeatedly while it changes.
struct Caption {
    std::int64_t n = 0;
    std::string text;
    bool final = false;
    bool operator==(const Caption&) const = default;
};
/// Proves which account the sender has.
struct Who {
    std::string name;
    std::string pub;
    std::string sig;
    bool operator==(const Who&) const = default;
};
/// Announces a file that is sent in this many pieces, which carry the last byte of this number.
struct FileMeta {
    std::int64_t seq = 0;
    std::string id;
    std::string kind;
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    std::int64_t chunks = 0;
    bool operator==(const FileMeta&) const = default;
};

} // namespace velmo::rtc::call_message

namespace velmo::rtc {

/// Empty for messages that this version doesn't know or can't read.
using CallMessage =
    std::variant<std::monostate, call_message::Chat, call_message::Screen, call_message::Watch,
                 call_message::Caps, call_message::Music, call_message::Mic, call_message::Caption,
                 call_message::Who, call_message::FileMeta>;

CallMessage read_call_message(ByteView json);
std::string write_call_message(const CallMessage& message);

/// The part of a caption that is shown: its last 300 characters, starting with a whole one.
std::string caption_tail(std::string_view caption);

} // namespace velmo::rtc
