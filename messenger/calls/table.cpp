#include "messenger/calls/table.h"

#include "core/ids.h"

#include <algorithm>
#include <ranges>

namespace velmo::calls {

bool RunningCall::anybody_present(const std::optional<AccountId>& but) const {
    return std::ranges::any_of(people | std::views::values, [&](const Participant& person) {
        return person.present && (!but || person.shown.account != but);
    });
}

bool RunningCall::is_secret() const {
    return shown.conversation && conversation_kind(*shown.conversation) == ChatKind::Secret;
}

bool RunningCall::is_for_two() const {
    return shown.conversation && conversation_kind(*shown.conversation) != ChatKind::Group && !room.server;
}

Participant& RunningCall::person(const std::string& peer) {
    const auto [found, is_new] = people.try_emplace(peer);
    if (is_new) {
        found->second.shown.peer = peer;
        // The volume at which the call plays it until somebody changes it.
        found->second.shown.sound_volume = room.server ? 1 : 0.8F;
    }
    return found->second;
}

File* RunningCall::received_file(std::string_view id) {
    const auto found =
        std::ranges::find_if(files, [&](const File& file) { return file.shown.id == id && !file.shown.own; });
    return found == files.end() ? nullptr : &*found;
}

} // namespace velmo::calls
