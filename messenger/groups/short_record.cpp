#include "messenger/groups/short_record.h"

#include "core/envelope.h"

#include <algorithm>
#include <vector>

namespace velmo::groups {

std::optional<Envelope> shortened(Envelope record, const AccountId& own, std::size_t largest) {
    if (record.type != EnvelopeType::Conv || !record.members)
        return std::nullopt;
    const auto whole = record;
    record.photo.reset();
    std::vector<Member*> named;
    for (auto& member : *record.members)
        if (member.name && member.account != own)
            named.push_back(&member);
    std::ranges::sort(named, {}, [](const Member* member) { return member->added_at.value_or(0); });
    for (auto* member : named) {
        if (record.to_json().size() <= largest)
            break;
        member->name.reset();
    }
    return record == whole ? std::nullopt : std::optional(std::move(record));
}

} // namespace velmo::groups
