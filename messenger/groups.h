#pragma once
#include "core/bytes.h"
#include "core/identity.h"
#include "core/kinds.h"
#include "messenger/operation.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Groups of up to 50 people. A group is a conversation like others: its messages, timer and place in the
/// chat list are where those of a chat of two are (messenger/messages.h, chats.h). Nobody but its members
/// keeps it: each change goes from one member to all others.
namespace velmo {

class Messenger;

struct GroupSummary {
    std::string id;
    std::string title;                     ///< never empty
    std::optional<AccountId> invited_by{}; ///< set as long as the user hasn't answered
    std::string inviter_name;              ///< never empty then
    std::int64_t timer = 0;                ///< seconds until messages disappear, 0 for never
    std::size_t member_count = 0;          ///< with the user, unless they left
    bool can_manage = false;               ///< the user may add people, and change the title and the settings
    bool invite = false;                   ///< the user hasn't answered yet
    bool left = false;                     ///< the user left or was removed
    bool history = true;                   ///< new members may see earlier messages
    bool has_photo = false;
    GroupRole my_role = GroupRole::Member;
    bool operator==(const GroupSummary&) const = default;
};

struct GroupMember {
    AccountId account;
    std::string name;       ///< the name to show; empty for a user who has set none
    std::string given_name; ///< as they call themselves; may be empty
    std::optional<std::int64_t> added_at;
    GroupRole role = GroupRole::Member;
    bool is_me = false;
    bool online = false;     ///< false for the user
    bool is_contact = false; ///< false for the user
    bool operator==(const GroupMember&) const = default;
};

namespace views {

/// None for what isn't a group.
std::optional<GroupSummary> group_summary(const Messenger& messenger, std::string_view group);
/// The groups to which the user was invited and hasn't answered, the newest first.
Result<std::vector<GroupSummary>> group_invites(const Messenger& messenger);
/// The user comes first, unless they left, then the others in the order in which they came. Nobody in other
/// chats.
Result<std::vector<GroupMember>> group_members(const Messenger& messenger, std::string_view group);

} // namespace views

namespace operations {

/// Makes a group of active contacts with the user as its owner, and gives its id. The title may be empty.
/// TooMany when that would be more than 50 people.
Operation<std::string> create_group(Messenger& messenger, std::string title, std::vector<AccountId> members,
                                    bool history = true);

// Changes to a group. They give NotAllowed when the user's role doesn't suffice, and NotAMember when the user
// left or hasn't joined. The timer is set by operations::set_timer in messenger/chats.h.
Operation<> add_members(Messenger& messenger, std::string group, std::vector<AccountId> accounts);
Operation<> remove_member(Messenger& messenger, std::string group, AccountId account);
/// Makes somebody an admin, or takes that back.
Operation<> set_member_role(Messenger& messenger, std::string group, AccountId account, bool admin);
/// Gives Empty for a blank title.
Operation<> rename_group(Messenger& messenger, std::string group, std::string title);
/// Whether new members may see earlier messages.
Operation<> set_group_history(Messenger& messenger, std::string group, bool history);
/// None removes the photo. NotAPhoto unless it is a PNG or JPEG as messenger/photos.h describes it.
Operation<> set_group_photo(Messenger& messenger, std::string group, std::optional<Bytes> photo);

/// Accepts an invitation. What was said before comes from the other members: see events::SyncProgressChanged.
Operation<> join_group(Messenger& messenger, std::string group);
Operation<> decline_invite(Messenger& messenger, std::string group);
/// The chat stays on this computer until operations::delete_chat.
Operation<> leave_group(Messenger& messenger, std::string group);

/// Asks the members once more for what is missing here. That happens by itself whenever the link comes up.
Operation<> catch_up(Messenger& messenger, std::string group);

} // namespace operations
} // namespace velmo
