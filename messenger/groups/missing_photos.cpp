#include "messenger/groups/missing_photos.h"

#include "core/envelope.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/change.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"

namespace velmo {
namespace groups {
namespace {

/// Questions and answers are limited for each pair of people in each of their groups.
AccountId pair_of(const std::string& group, const AccountId& member) { return group + member; }

Envelope about_photo_of(MessengerState& state, const std::string& group) {
    auto envelope = state.envelope(EnvelopeType::Profile);
    envelope.conv = group;
    return envelope;
}

/// A member is asking for the photo.
sqlite::Result<void> answer_question(const Incoming& in) {
    const auto& id = *in.envelope.conv;
    const auto group = TRY(ConversationRow::get(in.db, id));
    if (!group || group->photo_id.empty() || !TRY(is_member(in.db, id, in.sender)) ||
        !in.state.photo_questions.may_answer(pair_of(id, in.sender)))
        return {};
    auto answer = about_photo_of(in.state, id);
    answer.photo_id = group->photo_id;
    TRY(attach_photo(in.db, answer));
    if (answer.photo)
        in.after.then([to = in.sender, answer = std::move(answer)](MessengerState& state) {
            send_now(state, to, answer, "sync");
        });
    return {};
}

/// A member has answered. Returns true if the group now has its photo.
sqlite::Result<bool> take_answer(const Incoming& in) {
    const auto& id = *in.envelope.conv;
    auto group = TRY(ConversationRow::get(in.db, id));
    if (!group || !in.envelope.photo || in.envelope.photo_id != group->photo_id ||
        !TRY(is_member(in.db, id, in.sender)))
        return false;
    return take_photo(in.db, *group, in.envelope);
}

} // namespace

void ask_for_photos(MessengerState& state) {
    using Missing = std::tuple<std::string, std::string, AccountId>;
    const auto missing = state.store->read([](sqlite::Connection& db) {
        return db.all<Missing>(
            "SELECT c.id, c.photoId, m.account FROM conversation c JOIN member m ON m.conv = c.id "
            "WHERE c.kind = 'group' AND c.photoId <> '' AND NOT c.\"left\" AND NOT c.invite "
            "AND NOT EXISTS (SELECT 1 FROM profilePhoto p WHERE p.account = c.id "
            "AND p.photoId = c.photoId) "
            "AND m.account NOT IN (SELECT account FROM contact WHERE state = 'blocked')");
    });
    std::set<std::string> asked;
    for (const auto& [group, photo, member] : missing.value_or(std::vector<Missing>())) {
        if (asked.contains(group) || !state.presence.is_online(member) ||
            !state.photo_questions.may_ask(pair_of(group, member), photo))
            continue;
        auto question = about_photo_of(state, group);
        question.state = "ask";
        send_now(state, member, question);
        asked.insert(group);
    }
}

} // namespace groups

sqlite::Result<bool> incoming::group_photo(const Incoming& in) {
    if (in.envelope.state == "ask")
        TRY(groups::answer_question(in));
    else if (TRY(groups::take_answer(in)))
        in.after.tell(events::PhotoChanged{*in.envelope.conv});
    return false;
}

} // namespace velmo
