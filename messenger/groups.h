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
/// chat list are found in the same places (messenger/messages.h, chats.h). Only its members store it: each
/// change is sent from one member to all others.
namespace velmo {

class Messenger;

struct GroupSummary {
    std::string id;
    std::string title;                     ///< never empty
    std::optional<AccountId> invited_by{}; ///< set until the user has answered the invitation
    std::string inviter_name;              ///< never empty if invited_by is set
    std::int64_t timer = 0;                ///< seconds until messages disappear; 0: never
    std::size_t member_count = 0;          ///< including the user, unless they left
    bool can_manage = false;               ///< the user may add people and change the title and the settings
    bool invite = false;                   ///< the user hasn't answered the invitation yet
    bool left = false;                     ///< the user left or was removed
    bool history = true;                   ///< new members may see earlier messages
    bool has_photo = false;
    GroupRole my_role = GroupRole::Member;
    bool operator==(const GroupSummary&) const = default;
};

struct GroupMember {
    AccountId account;
    std::string name;       ///< the name to show; empty if it is the user and they have none
    std::string given_name; ///< the name they use themselves; may be empty
    std::optional<std::int64_t> added_at;
    GroupRole role = GroupRole::Member;
    bool is_me = false;
    bool online = false;     ///< always false for the user
    bool is_contact = false; ///< always false for the user
    bool operator==(const GroupMember&) const = default;
};

namespace views {

/// Returns nothing if the conversation isn't a group.
std::optional<GroupSummary> group_summary(const Messenger& messenger, std::string_view group);
/// The groups to which the user was invited and hasn't answered, the newest first.
Result<std::vector<GroupSummary>> group_invites(const Messenger& messenger);
/// The user comes first, unless they left; then the others in the order they joined. Empty for other kinds of
/// chats.
Result<std::vector<GroupMember>> group_members(const Messenger& messenger, std::string_view group);

} // namespace views

namespace operations {

/// Creates a group of active contacts, owned by the user, and returns its id. The title may be empty. Fails
/// with TooMany if there would be more than 50 people.
Operation<std::string> create_group(Messenger& messenger, std::string title, std::vector<AccountId> members,
                                    bool history = true);

// Changes to a group. They fail with NotAllowed if the user's role isn't sufficient, and with NotAMember if
// the user left or hasn't joined. The timer is set by operations::set_timer() in messenger/chats.h.
Operation<> add_members(Messenger& messenger, std::string group, std::vector<AccountId> accounts);
Operation<> remove_member(Messenger& messenger, std::string group, AccountId account);
/// Makes somebody an admin, or a plain member again.
Operation<> set_member_role(Messenger& messenger, std::string group, AccountId account, bool admin);
/// Fails with Empty if the title is blank.
Operation<> rename_group(Messenger& messenger, std::string group, std::string title);
/// Sets whether new members may see earlier messages.
Operation<> set_group_history(Messenger& messenger, std::string group, bool history);
/// Nothing removes the photo. Fails with NotAPhoto unless it is a PNG or JPEG as described in
/// messenger/photos.h.
Operation<> set_group_photo(Messenger& messenger, std::string group, std::optional<Bytes> photo);

/// Accepts an invitation. Earlier messages are fetched from other members: see events::SyncProgressChanged.
Operation<> join_group(Messenger& messenger, std::string group);
Operation<> decline_invite(Messenger& messenger, std::string group);
/// The chat stays on this computer until operations::delete_chat() is called.
Operation<> leave_group(Messenger& messenger, std::string group);

/// Asks the members again for missing messages. This happens automatically whenever the link comes up.
Operation<> catch_up(Messenger& messenger, std::string group);

} // namespace operations
} // namespace velmo
