#include "messenger/chats.h"
#include "messenger/messenger.h"

/// Stand in for functions of the messenger that are being built. This file goes as soon as they are there.
namespace velmo {

[[gnu::weak]] Operation<std::string> Messenger::direct_chat(AccountId) {
    return Operation<std::string>::Promise().operation();
}
[[gnu::weak]] Operation<> Messenger::set_name(std::string) { return Operation<>::Promise().operation(); }

namespace views {

[[gnu::weak]] Result<std::vector<ChatEntry>> chat_list(const Messenger&) { return {}; }
[[gnu::weak]] std::optional<ChatEntry> chat_entry(const Messenger&, std::string_view) { return {}; }
[[gnu::weak]] Result<std::vector<Person>> contacts_in_state(const Messenger&, ContactState) { return {}; }
[[gnu::weak]] std::string my_name(const Messenger&) { return "Ada"; }
[[gnu::weak]] MyStatus my_status(const Messenger&) { return {}; }

} // namespace views
} // namespace velmo
