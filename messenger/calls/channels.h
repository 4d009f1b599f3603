#pragma once
#include "core/identity.h"
#include "core/room.h"
#include "messenger/calls.h"
#include "messenger/engine/async.h"

#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace velmo {
class MessengerState;
}

/// The voice channels of groups. No server manages them: everybody in a channel regularly announces that to
/// the others, together with the room they are waiting in, and all move to the oldest room. Once two people
/// are in it, they are connected by a call.
namespace velmo::calls {

/// A room announced by somebody in the channel.
struct Meeting {
    Room room;
    std::int64_t since = 0; ///< milliseconds since 1970

    bool same_room(const Meeting& other) const {
        return room.server == other.room.server && room.secret == other.room.secret;
    }
    /// Everybody uses the same rule, and so reaches the same decision.
    bool precedes(const Meeting& other) const {
        return std::tie(since, room.id) < std::tie(other.since, other.room.id);
    }
};

struct ChannelMember {
    Meeting meeting;
    std::chrono::steady_clock::time_point heard; ///< when this was last announced
};
using ChannelMembers = std::map<AccountId, ChannelMember>;

/// The channel that the user is in.
struct OwnChannel {
    std::string group;
    Meeting meeting;
    bool was_shared = false; ///< somebody else has been in that room
    bool muted = false;
    std::optional<std::chrono::steady_clock::time_point> announced{};
    std::deque<std::int64_t> moves{}; ///< when the user lately left a room with others in it for an older one
    std::int64_t last_departure = 0;  ///< when the last person left the group who doesn't know this room
    std::optional<Meeting> closed{};  ///< the room that they do know

    /// Moves to the room where the others are, or to a new one if everybody has left this one. Returns true
    /// if the room changed.
    bool settle(const ChannelMembers& others, std::int64_t now);
    /// Moves to a new room for good. The others follow, because it counts as older than the last.
    void change_room();

private:
    bool may_move(std::int64_t now);
};

struct ChannelTable {
    std::map<std::string, ChannelMembers, std::less<>> members{}; ///< by group; none of the entries is empty
    std::optional<OwnChannel> own{};
    /// When each person last announced something about a group's channel, by their own clock.
    std::map<std::pair<std::string, AccountId>, std::int64_t> told{};
    bool is_watched = false; ///< a task checks the channels every few seconds

    const ChannelMembers& of(std::string_view group) const;
};

class Channels {
public:
    /// Like KnownCalls::with(). The two locks are never held at the same time.
    template <class Work> auto with(const Work& work) {
        std::lock_guard lock(m_lock);
        return work(m_table);
    }

private:
    std::mutex m_lock;
    ChannelTable m_table; ///< protected by the lock
};

namespace channels {

/// The number of people who fit into a room.
inline constexpr std::ptrdiff_t largest = 4;
/// Whether the room that a newcomer would join is full.
bool is_full(const ChannelMembers& members);

/// Processes what somebody announced about themselves at that time. No meeting means that they left.
void process(MessengerState& state, const std::string& group, const AccountId& account, std::int64_t ts,
             std::optional<Meeting> meeting);
/// Somebody went offline or came online.
void forget(MessengerState& state, const AccountId& account);
void announce_to(MessengerState& state, const AccountId& account);

/// The caller must hold KnownCalls::entering.
awaitable<Result<>> join(std::shared_ptr<MessengerState> state, std::string group);
/// Leaves the channel that the user is in, if any.
void leave(MessengerState& state);
/// Leaves the channel only if it belongs to this group, which the user is leaving.
void leave(MessengerState& state, std::string_view group);
/// Whoever has left a group or was removed from it still knows the room, and their program may stay there. So
/// the others move to a new one.
void shut_out_leavers(MessengerState& state);

} // namespace channels
} // namespace velmo::calls
