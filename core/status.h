#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace velmo {

struct Envelope;

enum class StatusState : std::uint8_t { Online, Idle, Dnd, Invisible };
std::string_view word_of(StatusState state); ///< "online", "idle", "dnd", "invisible"
std::optional<StatusState> status_state_of(std::string_view word);

/// A status as contacts see it; never Invisible.
struct PeerStatus {
    StatusState state = StatusState::Online;
    std::optional<std::string> text;
    std::optional<std::string> emoji;
    std::optional<std::int64_t> text_until;
    bool operator==(const PeerStatus&) const = default;
};

/// The user's own status.
struct MyStatus {
    StatusState state = StatusState::Online;
    std::optional<std::int64_t> state_until;
    std::optional<std::string> text;
    std::optional<std::string> emoji;
    std::optional<std::int64_t> text_until;
    bool operator==(const MyStatus&) const = default;

    /// The status at a given time, without the parts that have expired.
    MyStatus at(std::int64_t time) const;
    /// What contacts are told; nothing while invisible. `automatic` is Online, or Idle while nobody is at the
    /// PC.
    std::optional<PeerStatus> for_peers(StatusState automatic, std::int64_t time) const;

    /// The stored form. A status that can't be read counts as the default one.
    std::string to_json() const;
    static MyStatus from_json(std::string_view json);
};

Envelope status_envelope(const PeerStatus& status);

} // namespace velmo
