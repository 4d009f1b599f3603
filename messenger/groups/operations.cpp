#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/calls/group_calls.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/groups.h"
#include "messenger/groups/answers.h"
#include "messenger/groups/change.h"
#include "messenger/groups/history.h"
#include "messenger/groups/history_gaps.h"
#include "messenger/groups/removals.h"
#include "messenger/groups/succession.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/gone_chats.h"
#include "messenger/records/group_words.h"
#include "messenger/records/names.h"
#include "messenger/records/photo_data.h"

/// What the user does with groups.
namespace velmo {
namespace {

using groups::Roster;

std::string title_from(const std::string& typed) { return names::cleaned(typed, longest_title); }

/// Adds active contacts who aren't members yet.
Result<> add_contacts(MessengerState& state, sqlite::Connection& db, Envelope& record,
                      const std::vector<AccountId>& accounts) {
    auto& roster = *record.members;
    for (const auto& account : accounts) {
        if (account == state.account() || groups::find(roster, account))
            continue;
        const auto contact = TRY(ContactRow::get(db, account));
        if (!contact || contact->state != ContactState::Active)
            return std::unexpected(MessengerError::NotAContact);
        roster.push_back({.account = account,
                          .ik = b64url(contact->ik),
                          .name = contact->name,
                          .role = {},
                          .added_at = TRY(groups::time_of_arrival(db, record, account))});
    }
    return roster.size() > largest_group ? Result<>(std::unexpected(MessengerError::TooMany)) : Result<>();
}

Result<std::string> create_group(MessengerState& state, const std::string& title,
                                 const std::vector<AccountId>& members, bool history) {
    auto id = "g:" + new_message_id();
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        const auto now = state.timestamp();
        auto group = ConversationRow::make(id, ChatKind::Group, std::nullopt, now);
        group.title = title_from(title);
        group.history = history;
        group.hist_done = true;
        group.my_role = GroupRole::Owner;
        group.joined_at = group.roster_ts = group.heard_ts = now;
        TRY(group.insert(db));
        auto first = TRY(groups::record_of(state, db, group));
        TRY(add_contacts(state, db, first, members));
        TRY(groups::store(state, db, group, *first.members, groups::Keys::AsTold));
        TRY(conversations::add_system_message(db, id, "Group created"));

        auto record = TRY(groups::record_of(state, db, group));
        record.state = "added";
        const auto others = TRY(recipients(db, group));
        TRY(queue_envelope(db, others, record));
        TRY(profile::introduce(state, db, others));
        return {};
    }));
    refresh_watch(state);
    outgoing::announce(state, id);
    return id;
}

Result<> require_manager(const Envelope& record, const Member& self) {
    if (!groups::may_manage(*record.members, self))
        return std::unexpected(MessengerError::NotAllowed);
    return {};
}

Result<> add_members(MessengerState& state, const std::string& group,
                     const std::vector<AccountId>& accounts) {
    return groups::change(
        state, group,
        [&state, accounts](sqlite::Connection& db, Envelope& record, const Member& self) -> Result<> {
            TRY(require_manager(record, self));
            return add_contacts(state, db, record, accounts);
        });
}

/// Finds another member of the group.
Result<Member*> other_member(Envelope& record, const Member& self, const AccountId& account) {
    const auto found = std::ranges::find(*record.members, account, &Member::account);
    if (found == record.members->end() || account == self.account)
        return std::unexpected(MessengerError::NotAMember);
    return &*found;
}

Result<> remove_member(MessengerState& state, const std::string& group, const AccountId& account) {
    return groups::change(
        state, group, [account](sqlite::Connection&, Envelope& record, const Member& self) -> Result<> {
            TRY(other_member(record, self, account));
            auto after = *record.members;
            std::erase_if(after, [&](const Member& member) { return member.account == account; });
            if (!groups::may_change(*record.members, after, self))
                return std::unexpected(MessengerError::NotAllowed);
            record.members = std::move(after);
            return {};
        });
}

Result<> set_member_role(MessengerState& state, const std::string& group, const AccountId& account,
                         bool admin) {
    return groups::change(
        state, group,
        [account, admin](sqlite::Connection&, Envelope& record, const Member& self) -> Result<> {
            const bool has_roles = groups::has_roles(*record.members);
            if (has_roles && groups::role_of(self) != GroupRole::Owner)
                return std::unexpected(MessengerError::NotAllowed);
            auto* member = TRY(other_member(record, self, account));
            if (!has_roles)
                record.members->front().role = word_of(GroupRole::Owner);
            member->role.reset();
            if (admin)
                member->role = word_of(GroupRole::Admin);
            return {};
        });
}

/// Changes the group's own properties, which requires the right to manage it.
Result<> change_settings(MessengerState& state, const std::string& group,
                         const std::function<void(Envelope&)>& set) {
    return groups::change(state, group,
                          [set](sqlite::Connection&, Envelope& record, const Member& self) -> Result<> {
                              TRY(require_manager(record, self));
                              set(record);
                              return {};
                          });
}

Result<> rename_group(MessengerState& state, const std::string& group, const std::string& typed) {
    const auto title = title_from(typed);
    if (title.empty())
        return std::unexpected(MessengerError::Empty);
    return change_settings(state, group, [title](Envelope& record) { record.title = title; });
}

Result<> set_group_history(MessengerState& state, const std::string& group, bool history) {
    return change_settings(state, group, [history](Envelope& record) { record.history = history; });
}

Result<> set_group_photo(MessengerState& state, const std::string& group, const std::optional<Bytes>& photo) {
    if (photo && !photos::is_usable(*photo))
        return std::unexpected(MessengerError::NotAPhoto);
    return change_settings(state, group, [photo](Envelope& record) {
        record.photo_id = photo ? photos::id_of(*photo) : std::string();
        if (photo)
            record.photo = b64url(*photo);
    });
}

Result<> join_group(MessengerState& state, const std::string& id) {
    const auto others = TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::vector<AccountId>> {
        auto group = TRY(ConversationRow::get(db, id));
        if (!group || !group->invite || group->left)
            return std::unexpected(MessengerError::UnknownConversation);
        group->invite = false;
        group->invited_by.reset();
        TRY(groups::mark_arrived(db, *group, now_ms()));
        TRY(group->upsert(db));
        TRY(groups::learn_names(state, db, TRY(groups::load(state, db, *group))));
        TRY(conversations::add_system_message(db, id, "You joined"));
        return TRY(recipients(db, *group));
    }));
    profile::introduce_later(state, others);
    refresh_watch(state);
    state.emit(events::GroupJoined{id});
    outgoing::announce(state, id);
    state.history.catch_up(state, id);
    return {};
}

/// Tells the others, using the keys that this group lists. If they come from an invitation, they are only
/// trusted for this answer.
Result<> leave(MessengerState& state, sqlite::Connection& db, ConversationRow group) {
    TRY(groups::answer_outsiders(state, db, group));
    auto goodbye = TRY(groups::goodbye(state, db, group.id, groups::next_time(state, group)));
    if (group.my_role != GroupRole::Owner || group.invite)
        goodbye.members.reset(); // nobody has to succeed the user
    group.left = true;
    group.my_role.reset();
    group.answer_at.reset();
    // A declined invitation stays hidden, unless the user has messages from an earlier time in that group.
    if (group.invite)
        group.invite = !TRY(db.one<bool>(
            "SELECT EXISTS (SELECT 1 FROM message WHERE conv = ? AND type <> 'system')", group.id));
    TRY(group.upsert(db));
    TRY(db.run("DELETE FROM groupNews WHERE conv = ?", group.id));
    TRY(group_words::forget_waiting(db, group.id));
    TRY(gone_chats::mark_left(db, group.id, goodbye.ts));
    TRY(conversations::add_system_message(db, group.id, "You left"));
    TRY(queue_envelope(db, TRY(db.all<std::string>("SELECT account FROM member WHERE conv = ?", group.id)),
                       goodbye));
    return {};
}

Result<> leave_group(MessengerState& state, const std::string& id) {
    calls::leave_group(state, id); // while the others can still be told
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        auto group = TRY(ConversationRow::get(db, id));
        return group && group->kind == ChatKind::Group && !group->left ? leave(state, db, std::move(*group))
                                                                       : Result<>();
    }));
    refresh_watch(state);
    outgoing::announce(state, id);
    return {};
}

Result<> decline_invite(MessengerState& state, const std::string& id) {
    const auto group =
        TRY(state.store->read([&](sqlite::Connection& db) { return ConversationRow::get(db, id); }));
    if (!group || !group->invite)
        return std::unexpected(MessengerError::UnknownConversation);
    return leave_group(state, id);
}

Result<> catch_up(MessengerState& state, const std::string& id) {
    state.history.catch_up(state, id);
    return {};
}

} // namespace

Operation<std::string> operations::create_group(Messenger& messenger, std::string title,
                                                std::vector<AccountId> members, bool history) {
    return in_turn(messenger.state(), velmo::create_group, std::move(title), std::move(members), history);
}
Operation<> operations::add_members(Messenger& messenger, std::string group,
                                    std::vector<AccountId> accounts) {
    return in_turn(messenger.state(), velmo::add_members, std::move(group), std::move(accounts));
}
Operation<> operations::remove_member(Messenger& messenger, std::string group, AccountId account) {
    return in_turn(messenger.state(), velmo::remove_member, std::move(group), std::move(account));
}
Operation<> operations::set_member_role(Messenger& messenger, std::string group, AccountId account,
                                        bool admin) {
    return in_turn(messenger.state(), velmo::set_member_role, std::move(group), std::move(account), admin);
}
Operation<> operations::rename_group(Messenger& messenger, std::string group, std::string title) {
    return in_turn(messenger.state(), velmo::rename_group, std::move(group), std::move(title));
}
Operation<> operations::set_group_history(Messenger& messenger, std::string group, bool history) {
    return in_turn(messenger.state(), velmo::set_group_history, std::move(group), history);
}
Operation<> operations::set_group_photo(Messenger& messenger, std::string group, std::optional<Bytes> photo) {
    return in_turn(messenger.state(), velmo::set_group_photo, std::move(group), std::move(photo));
}
Operation<> operations::join_group(Messenger& messenger, std::string group) {
    return in_turn(messenger.state(), velmo::join_group, std::move(group));
}
Operation<> operations::decline_invite(Messenger& messenger, std::string group) {
    return in_turn(messenger.state(), velmo::decline_invite, std::move(group));
}
Operation<> operations::leave_group(Messenger& messenger, std::string group) {
    return in_turn(messenger.state(), velmo::leave_group, std::move(group));
}
Operation<> operations::catch_up(Messenger& messenger, std::string group) {
    return in_turn(messenger.state(), velmo::catch_up, std::move(group));
}

} // namespace velmo
