#pragma once
#include "core/room.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/transfers.h"

#include <optional>
#include <string>

/// Sends files from this PC to people who fetch them.
namespace velmo {

class MessengerState;

namespace serving {

/// Finds a file for somebody who may have it, which means a member of its chat. In a group without shared
/// history, nobody gets what was sent before they joined.
sqlite::Result<std::optional<SentFile>> find(sqlite::Connection& db, std::string_view file,
                                             const AccountId& account);

/// Somebody who is fetching something here, until they are done.
struct Guest {
    AtEnd room;
    AtEnd place; ///< one of the few places that each person has
};
/// Returns nothing if they are already in that room or have used up their places, since invitations cost them
/// nothing.
std::optional<Guest> admit(MessengerState& state, const AccountId& account, const Room& room);

/// Tells somebody who asked that they can get a file here.
void offer(MessengerState& state, SentFile sent, const AccountId& account, const std::string& conversation);

/// Sends somebody the blocks that they ask for, in the room to which they sent an invitation. `stored` is the
/// number that they already have.
void serve(MessengerState& state, SentFile sent, const AccountId& account, Room room, std::int64_t stored);

} // namespace serving
} // namespace velmo
