#include "messenger/calls/table.h"

#include "core/ids.h"

#include <algorithm>
#include <ranges>

namespace velmo::calls {

bool OwnCall::anybody_present(const std::optional<AccountId>& but) const {
    return std::ranges::any_of(people | std::views::values, [&](const Participant& person) {
        return person.present && (!but || person.shown.account != but);
    });
}

bool OwnCall::is_secret() const {
    return shown.conversation && conversation_kind(*shown.conversation) == ChatKind::Secret;
}

bool OwnCall::is_for_two() const {
    return shown.conversation && conversation_kind(*shown.conversation) != ChatKind::Group && !room.server;
}

Participant& OwnCall::person(const std::string& peer) {
    const auto [found, is_new] = people.try_emplace(peer);
    if (is_new) {
        found->second.shown.peer = peer;
        // The volume that the call uses until the user changes it.
        found->second.shown.sound_volume = room.server ? 1 : 0.8F;
    }
    return found->second;
}

File* OwnCall::received_file(std::string_view id) {
    const auto found =
        std::ranges::find_if(files, [&](const File& file) { return file.shown.id == id && !file.shown.own; });
    return found == files.end() ? nullptr : &*found;
}

} // namespace velmo::calls
