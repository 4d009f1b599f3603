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

/// The voice channels of groups. No server keeps them: whoever is in one says so to the others again and
/// again, with the room in which they wait, and all go to the oldest room. As soon as two are in it, they are
/// in a call there.
namespace velmo::calls {

/// A room as somebody in the channel announces it.
struct Meeting {
    Room room;
    std::int64_t since = 0; ///< milliseconds since 1970

    bool same_room(const Meeting& other) const {
        return room.server == other.room.server && room.secret == other.room.secret;
    }
    /// Everybody decides by the same rule, and so alike.
    bool precedes(const Meeting& other) const {
        return std::tie(since, room.id) < std::tie(other.since, other.room.id);
    }
};

struct ChannelMember {
    Meeting meeting;
    std::chrono::steady_clock::time_point heard; ///< for the last time
};
using ChannelMembers = std::map<AccountId, ChannelMember>;

/// The channel that the user is in.
struct OwnChannel {
    std::string group;
    Meeting meeting;
    bool was_shared = false; ///< somebody else was in that room
    bool muted = false;
    std::optional<std::chrono::steady_clock::time_point> announced{};
    std::deque<std::int64_t> moves{}; ///< when the user lately left a room with others in it for an older one

    /// Goes to where the others are, or to a new room when everybody has left this one. True when that is
    /// another one than before.
    bool settle(const ChannelMembers& others, std::int64_t now);

private:
    bool may_move(std::int64_t now);
};

struct ChannelTable {
    std::map<std::string, ChannelMembers, std::less<>> members{}; ///< by group; none of them is empty
    std::optional<OwnChannel> own{};
    /// When somebody last said something of a group's channel, by their own clock.
    std::map<std::pair<std::string, AccountId>, std::int64_t> told{};
    bool is_watched = false; ///< somebody looks after them every few seconds

    const ChannelMembers& of(std::string_view group) const;
};

class Channels {
public:
    /// As Calls::with. The two locks are never held together.
    template <class Work> auto with(Work work) {
        std::lock_guard lock(m_lock);
        return work(m_table);
    }

private:
    std::mutex m_lock;
    ChannelTable m_table; ///< behind the lock
};

namespace channels {

/// So many fit into a room.
inline constexpr std::ptrdiff_t largest = 4;
/// Whether the room to which a newcomer would go has no place left.
bool is_full(const ChannelMembers& members);

/// What somebody says of themselves, and when; no meeting: they left.
void take(MessengerState& state, const std::string& group, const AccountId& account, std::int64_t ts,
          std::optional<Meeting> meeting);
/// Somebody went offline, or came online.
void forget(MessengerState& state, const AccountId& account);
void announce_to(MessengerState& state, const AccountId& account);

/// The caller holds Calls::entering.
awaitable<Result<>> join(std::shared_ptr<MessengerState> state, std::string group);
/// Leaves the channel that the user is in, if there is one.
void leave(MessengerState& state);
/// The same if it is that of a group in which the user doesn't stay.
void leave(MessengerState& state, std::string_view group);

} // namespace channels
} // namespace velmo::calls
