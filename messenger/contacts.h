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

/// The people whom the user knows. Read as messages are: see messenger/messages.h.
namespace velmo {

class Messenger;

struct Person {
    AccountId account;
    ContactState state = ContactState::Active;
    std::string name;                 ///< as they call themselves; may be empty
    std::string display_name;         ///< the name to show: the user's own for them, or theirs
    std::optional<std::string> alias; ///< the user's own name for them, as typed
    std::int64_t added_at = 0;
    bool online = false;
    bool has_photo = false;
    std::optional<bool> save_files; ///< whether their files are saved; none: no choice made
    std::optional<PeerStatus> status;
};

enum class OneTimeLink {
    Open, ///< it still admits somebody
    Used,
    RanOut,
};

namespace views {

/// Active contacts by name, requests with the newest first, others with the oldest first.
Result<std::vector<Person>> contacts_in_state(const Messenger& messenger, ContactState state);
/// None for people who were only met in a group or a call.
std::optional<Person> person(const Messenger& messenger, std::string_view account);

/// The number by which the user and a contact make sure that they have each other's true keys: see
/// core/safety_number.h. None for people who aren't contacts.
std::optional<std::string> safety_number(const Messenger& messenger, std::string_view account);

bool is_online(const Messenger& messenger, std::string_view account);
/// What somebody last published as their status.
std::optional<PeerStatus> status_of(const Messenger& messenger, std::string_view account);

/// The link by which others find the user; none when the account's data can't be read.
std::optional<std::string> own_contact_link(const Messenger& messenger);
/// How it stands with a link of operations::new_one_time_link.
OneTimeLink one_time_link(const Messenger& messenger, std::string_view link);

} // namespace views

namespace operations {

/// Asks the owner of a contact link to become a contact, or accepts their own request.
Operation<Person> add_contact(Messenger& messenger, std::string link);
/// Replaces the user's contact link: the old one and all one-time links stop working.
Operation<> new_contact_link(Messenger& messenger);
/// A link that makes one person a contact without a question, within ten minutes.
Operation<std::string> new_one_time_link(Messenger& messenger);
Operation<> accept_request(Messenger& messenger, AccountId account);
Operation<> decline_request(Messenger& messenger, AccountId account);
/// Withdraws the user's own request.
Operation<> cancel_request(Messenger& messenger, AccountId account);
Operation<> block(Messenger& messenger, AccountId account);
Operation<> unblock(Messenger& messenger, AccountId account);
/// Removes a contact together with the chats that the two share alone.
Operation<> delete_contact(Messenger& messenger, AccountId account);
/// The user's own name for a contact; none or a blank one removes it.
Operation<> set_alias(Messenger& messenger, AccountId account, std::optional<std::string> alias);

} // namespace operations
} // namespace velmo
