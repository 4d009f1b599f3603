#pragma once
#include "core/identity.h"
#include "core/kinds.h"
#include "core/status.h"
#include "messenger/operation.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The people whom the user knows. Read them in the same way as messages: see messenger/messages.h.
namespace velmo {

class Messenger;

struct Person {
    AccountId account;
    ContactState state = ContactState::Active;
    std::string name;                 ///< the name they use themselves; may be empty
    std::string display_name;         ///< the name to show: the one that the user gave them, or their own
    std::optional<std::string> alias; ///< the name that the user gave them, as typed
    std::int64_t added_at = 0;
    bool online = false;
    bool has_photo = false;
    std::optional<bool> save_files; ///< whether their files are saved; nothing: as set for everybody
    std::optional<PeerStatus> status;
};

enum class OneTimeLink {
    Open, ///< it can still be used
    Used,
    RanOut,
};

namespace views {

/// Active contacts sorted by name, received requests with the newest first, others with the oldest first.
Result<std::vector<Person>> contacts_in_state(const Messenger& messenger, ContactState state);
/// Returns nothing for people who were only met in a group or a call.
std::optional<Person> person(const Messenger& messenger, std::string_view account);

/// The number that the user and a contact compare to check that they have each other's real keys: see
/// core/safety_number.h. Returns nothing for people who aren't contacts.
std::optional<std::string> safety_number(const Messenger& messenger, std::string_view account);

bool is_online(const Messenger& messenger, std::string_view account);
/// The status that somebody published last.
std::optional<PeerStatus> status_of(const Messenger& messenger, std::string_view account);

/// The link by which others can add the user; nothing if the account's data can't be read.
std::optional<std::string> own_contact_link(const Messenger& messenger);
/// The state of a link made by operations::new_one_time_link().
OneTimeLink one_time_link(const Messenger& messenger, std::string_view link);

} // namespace views

namespace operations {

/// Sends a contact request to the owner of a contact link, or accepts the one they have sent.
Operation<Person> add_contact(Messenger& messenger, std::string link);
/// Replaces the user's contact link. The old one and all one-time links stop working.
Operation<> new_contact_link(Messenger& messenger);
/// Creates a link that makes one person a contact without asking the user, within ten minutes.
Operation<std::string> new_one_time_link(Messenger& messenger);
Operation<> accept_request(Messenger& messenger, AccountId account);
Operation<> decline_request(Messenger& messenger, AccountId account);
/// Withdraws the user's own request.
Operation<> cancel_request(Messenger& messenger, AccountId account);
Operation<> block(Messenger& messenger, AccountId account);
Operation<> unblock(Messenger& messenger, AccountId account);
/// Removes a contact and the chats that only the two of them share.
Operation<> delete_contact(Messenger& messenger, AccountId account);
/// Sets the name that the user gives a contact; nothing or a blank one removes it.
Operation<> set_alias(Messenger& messenger, AccountId account, std::optional<std::string> alias);

} // namespace operations
} // namespace velmo
