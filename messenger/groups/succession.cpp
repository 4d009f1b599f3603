#include "messenger/groups/succession.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/answers.h"
#include "messenger/groups/change.h"
#include "messenger/intake/early.h"
#include "messenger/records/gone_chats.h"

#include <algorithm>

namespace velmo::groups {

sqlite::Result<Envelope> goodbye(MessengerState& state, sqlite::Connection& db, const std::string& id,
                                 std::int64_t ts, const std::optional<AccountId>& listener) {
    auto letter = record_about(id, ts);
    letter.state = "leave";
    const auto group = TRY(ConversationRow::get(db, id));
    if (!group)
        return letter;
    auto others = TRY(load(state, db, *group));
    const bool has_owner = group->left || has_roles(others);
    std::erase_if(others, [&](const auto& member) { return member.account == state.account(); });
    if (has_owner)
        appoint_owner(others);
    if (listener && !find(others, *listener))
        std::erase_if(others, [](const auto& member) { return role_of(member) != GroupRole::Owner; });
    for (auto& member : others)
        member.name.reset(); // known there, and too large for people who are offline
    letter.members = std::move(others);
    return letter;
}

sqlite::Result<Roster> after_leaving(sqlite::Connection& db, const Roster& before, const AccountId& leaver,
                                     const Envelope& goodbye) {
    auto others = before;
    std::erase_if(others, [&](const auto& member) { return member.account == leaver; });
    if (!has_roles(before))
        return others;
    const auto* owner = owner_of(before);
    const auto* heir = goodbye.members ? owner_of(*goodbye.members) : nullptr;
    if (heir && owner && owner->account == leaver) {
        auto known = std::ranges::find(others, heir->account, &Member::account);
        // Somebody whom the user doesn't know as a member has claimed this, and the previous owner confirms
        // it.
        if (known == others.end() && TRY(early::has_claimed(db, *goodbye.conv, heir->account)))
            known = others.insert(known, *heir);
        if (known != others.end())
            known->role = heir->role;
    }
    appoint_owner(others);
    return others;
}

sqlite::Result<void> ask_owner(MessengerState& state, sqlite::Connection& db, const ConversationRow& group) {
    auto question = TRY(record_of(state, db, group));
    question.state = question_state;
    const auto* owner = owner_of(*question.members);
    // Asks only once for each state of the group, however often somebody claims to own it.
    if (!owner || owner->account == state.account() ||
        !state.owner_questions.may_ask(group.id + owner->account, std::to_string(group.roster_ts)))
        return {};
    return queue_envelope(db, owner->account, b64url_decode(owner->ik), question);
}

sqlite::Result<void> answer_question(MessengerState& state, sqlite::Connection& db,
                                     const std::optional<ConversationRow>& group, const Member& asker,
                                     const Envelope& question) {
    const auto& id = *question.conv;
    const auto key = b64url_decode(asker.ik);
    const auto* self = find(*question.members, state.account());
    if (!key || !self || role_of(*self) != GroupRole::Owner)
        return {};
    const bool is_inside = group && !group->left && !group->invite;
    if (is_inside && group->my_role == GroupRole::Owner)
        return TRY(known_key(db, id, asker.account)) ? tell_later(db, *group, asker.account, *key)
                                                     : sqlite::Result<void>();
    // People who were added again also say that they had left, and the new owner tells them that they are
    // members again.
    const bool has_left =
        is_inside ? question.ts < group->roster_ts : (group && group->left) || TRY(gone_chats::find(db, id));
    if (!has_left || !state.owner_questions.may_answer(id + asker.account))
        return {};
    return queue_envelope(db, asker.account, key, TRY(goodbye(state, db, id, question.ts, asker.account)));
}

} // namespace velmo::groups
