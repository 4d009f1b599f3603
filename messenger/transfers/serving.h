#pragma once
#include "core/room.h"
#include "messenger/records/files.h"
#include "messenger/transfers/transfers.h"

#include <optional>
#include <string>

/// Files that are here, on their way to others who fetch them.
namespace velmo {

class MessengerState;

namespace serving {

/// A file that is here, for somebody who may have it: a member of its chat. In a group without shared history
/// nobody gets what was sent before they came.
sqlite::Result<std::optional<SentFile>> find(sqlite::Connection& db, std::string_view file,
                                             const AccountId& account);

/// Somebody who fetches something here, until they have gone.
struct Guest {
    Transfers::Claim room;
    Transfers::Claim place; ///< one of a few that everybody has
};
/// None when they are in that room already, or have taken all of their places: invitations cost them nothing.
std::optional<Guest> admit(MessengerState& state, const AccountId& account, const Room& room);

/// Tells somebody who has asked that they can have a file here.
void offer(MessengerState& state, SentFile sent, const AccountId& account, const std::string& conversation);

/// Gives somebody the blocks that they ask for, in the room to which they have invited. They have so many
/// already.
void serve(MessengerState& state, SentFile sent, const AccountId& account, Room room, std::int64_t stored);

} // namespace serving
} // namespace velmo
