#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/ringing.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/sending.h"
#include "messenger/groups/answers.h"
#include "messenger/groups/change.h"
#include "messenger/groups/group_lines.h"
#include "messenger/groups/history.h"
#include "messenger/groups/history_apply.h"
#include "messenger/groups/history_page.h"
#include "messenger/groups/judgement.h"
#include "messenger/groups/newcomers.h"
#include "messenger/groups/removals.h"
#include "messenger/groups/succession.h"
#include "messenger/intake/access.h"
#include "messenger/intake/early.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/gone_chats.h"
#include "messenger/records/names.h"

#include <algorithm>

/// Handles what others send about groups that the user is in or is being added to.
namespace velmo {
namespace {

using groups::Roster;

constexpr std::size_t most_members = 100;
constexpr std::int64_t most_invitations = 100;
constexpr std::int64_t most_new_groups = 20; ///< in a day

/// The envelope with its list of members reduced to valid and unique entries, if it has one.
Envelope cleaned(Envelope record) {
    if (!record.members)
        return record;
    Roster members;
    for (auto& member : *record.members) {
        if (members.size() >= most_members || !is_plain_id(member.account) ||
            groups::find(members, member.account))
            continue;
        if (member.name)
            member.name = names::cleaned(*member.name, longest_name);
        members.push_back(std::move(member));
    }
    record.members = std::move(members);
    if (record.title)
        record.title = names::cleaned(*record.title, longest_title);
    return record;
}

/// Whether a change isn't too far ahead of the clock. Each change is later than all before it, so somebody
/// could use the latest possible time and leave none for their own removal. An hour is left for the owner,
/// since clocks differ.
bool leaves_time_for_owner(const Envelope& record, const Member* author) {
    constexpr std::int64_t hour = 60LL * 60 * 1000;
    auto later = record;
    later.ts += hour;
    return (author && groups::role_of(*author) == GroupRole::Owner) ||
           conversations::has_credible_time(later);
}

/// The sender of a record must be listed in it with the key that sealed it.
bool is_authentic(const Incoming& in, const Roster& members) {
    const auto* author = groups::find(members, in.sender);
    return author && author->ik == b64url(in.key);
}

sqlite::Result<std::string> name_of(const Incoming& in, const Roster& members) {
    return TRY(groups::Names::load(in.state, in.db, members)).who(in.sender);
}

sqlite::Result<bool> invitation_fits(const Incoming& in) {
    const auto waiting =
        in.db.one<std::int64_t>("SELECT count(*) FROM conversation WHERE invite AND NOT \"left\"");
    return TRY(waiting) < most_invitations;
}

/// After this many new groups, even contacts can only invite the user: their program may be broken or in
/// somebody else's hands.
sqlite::Result<bool> has_many_new_groups(const Incoming& in) {
    constexpr std::int64_t day = 24LL * 60 * 60 * 1000;
    return TRY(in.db.one<std::int64_t>(
               "SELECT count(*) FROM conversation WHERE kind = 'group' AND createdAt > ?", now_ms() - day)) >=
           most_new_groups;
}

/// Whether somebody could read everything in a group that the user has left, until then. Anybody else who
/// brings the user back may want to know what was said after they were removed, or before they came.
bool could_read_all(const ConversationRow& group, const Roster& before, const AccountId& account) {
    const auto* member = groups::find(before, account);
    return member && (group.history || groups::may_manage(before, *member));
}

/// Whether the owner brings back somebody whom they have only just removed, because the two changes crossed.
bool is_back_at_once(const ConversationRow& group, const Roster& before, const AccountId& sender) {
    constexpr std::int64_t minute = 60'000;
    const auto* adder = groups::find(before, sender);
    return !group.invite && adder && groups::role_of(*adder) == GroupRole::Owner &&
           now_ms() < group.roster_ts + minute;
}

void tell(const Incoming& in, const std::string& group, bool new_photo) {
    in.after.refresh_watch();
    in.after.tell_chat_changed(group);
    if (new_photo)
        in.after.tell(events::PhotoChanged{group});
    in.after.wake_outbox();
    in.after.then([](MessengerState& state) {
        state.wake_answers();
        calls::channels::shut_out_leavers(state);
    });
}

/// People who have just been added to the group may see the user's photo, and join its call.
void greet_newcomers(const Incoming& in, const Roster& before, const Roster& after) {
    in.after.then([newcomers = groups::newcomers(before, after)](MessengerState& state) {
        profile::introduce_later(state, newcomers);
        calls::offer_to_newcomers(state, newcomers);
    });
}

/// Whether the user knows of something later about a group that they aren't in, such as their own departure.
sqlite::Result<bool> is_outdated(const Incoming& in, const std::optional<ConversationRow>& known,
                                 const Envelope& record) {
    const auto gone = TRY(gone_chats::find(in.db, *record.conv));
    return record.ts <=
           std::max(gone ? gone->ts : 0, known ? conversations::credible_time(known->roster_ts) : 0);
}

/// Contacts bring the user into a group immediately. Others can only invite them.
sqlite::Result<bool> is_invitation(const Incoming& in, const std::optional<ConversationRow>& known,
                                   const Roster& before) {
    const auto gone = TRY(gone_chats::find(in.db, *in.envelope.conv));
    const bool has_left = gone && gone->left_at;
    if (known && !has_left && is_back_at_once(*known, before, in.sender))
        return false;
    const auto contact = TRY(ContactRow::get(in.db, in.sender));
    return !contact || contact->state != ContactState::Active || (!known && TRY(has_many_new_groups(in)));
}

/// Stores a group in which the user is new, as the record describes it. Returns true if it has a new photo.
sqlite::Result<bool> store_as_told(const Incoming& in, ConversationRow& group, const Envelope& record) {
    TRY(gone_chats::restore(in.db, group));
    group.left = false;
    if (record.title)
        group.title = record.title;
    group.timer = std::clamp<std::int64_t>(record.timer.value_or(0), 0, longest_timer);
    group.history = record.history.value_or(true);
    group.joined_at = now_ms();
    groups::take_own_place(group, *groups::find(*record.members, in.own()));
    group.roster_ts = record.ts;
    group.roster_since = record.since;
    group.heard_ts = std::max(group.heard_ts, record.ts);
    group.hist_done = false;
    TRY(groups::mark_arrived(in.db, group, *group.joined_at));
    const bool new_photo = TRY(groups::take_photo(in.db, group, record));
    TRY(group.upsert(in.db));
    TRY(groups::store(in.state, in.db, group, *record.members, groups::Keys::AsTold));
    return new_photo;
}

/// Somebody lists the user in a group that they aren't in.
sqlite::Result<bool> join(const Incoming& in, std::optional<ConversationRow> known, const Envelope& record) {
    const auto& id = *record.conv;
    const auto& members = *record.members;
    const auto* self = groups::find(members, in.own());
    if (!self) {
        TRY(gone_chats::mark_absent(in.db, id, record.ts));
        return false;
    }
    if (!groups::may_manage(members, *groups::find(members, in.sender)))
        return false;
    // This includes people named by an older record, whom the user never heard of before leaving.
    if (groups::role_of(*self) != GroupRole::Member &&
        TRY(gone_chats::say_goodbye_again(in.db, in.own(), id, members))) {
        in.after.refresh_watch();
        in.after.then([](MessengerState& state) { state.wake_answers(); });
        return false;
    }
    if (TRY(is_outdated(in, known, record)))
        return false;
    const auto before = known ? TRY(groups::load(in.state, in.db, *known)) : Roster();
    const bool invites = TRY(is_invitation(in, known, before));
    if (invites && !(known && known->invite) && !TRY(invitation_fits(in)))
        return false;

    const bool is_closed = known && !could_read_all(*known, before, in.sender);
    if (is_closed)
        TRY(groups::keep_to_oneself(in.db, *known));
    auto group = known.value_or(ConversationRow::make(id, ChatKind::Group, std::nullopt, now_ms()));
    group.invite = invites;
    group.invited_by = invites ? std::optional(in.sender) : std::nullopt;
    const bool new_photo = TRY(store_as_told(in, group, record)) || is_closed;
    TRY(conversations::add_system_message(in.db, id, fmt::format("{} added you", TRY(name_of(in, members)))));
    tell(in, id, new_photo);
    if (invites)
        return true;

    greet_newcomers(in, {}, members);
    if (known) // others may have joined while the user was out
        TRY(groups::tell_newcomers(in.state, in.db, group, before));
    in.after.then([id](MessengerState& state) { state.history.catch_up(state, id); });
    TRY(early::process(in));
    return true;
}

/// Adds what the newest record left out: the short form that the server stores for people who are offline
/// lacks names and the photo.
sqlite::Result<bool> fill_in(const Incoming& in, ConversationRow& group, const Envelope& record) {
    auto members = TRY(groups::load(in.state, in.db, group));
    if (record.ts == group.roster_ts && groups::find(members, in.sender)) {
        if (!group.title)
            group.title = record.title;
        for (auto& member : members)
            if (const auto* told = groups::find(*record.members, member.account)) {
                if (!member.name || member.name->empty())
                    member.name = told->name;
                if (!member.added_at)
                    member.added_at = told->added_at;
            }
        TRY(groups::store(in.state, in.db, group, members, groups::Keys::AsKnown));
    }
    return record.photo && record.photo_id == group.photo_id && TRY(groups::take_photo(in.db, group, record));
}

/// They didn't receive everything that was said in between.
sqlite::Result<void> catch_up_on_absence(const Incoming& in, ConversationRow& group,
                                         std::int64_t back_since) {
    group.hist_done = false;
    TRY(groups::mark_arrived(in.db, group, back_since));
    in.after.then([id = group.id](MessengerState& state) { state.history.catch_up(state, id); });
    return {};
}

/// Somebody made a change that they aren't allowed to make. If they claim to own the group, the user may
/// simply not know about it yet.
sqlite::Result<void> look_into_claim(const Incoming& in, const ConversationRow& group,
                                     const Envelope& record) {
    if (groups::role_of(*groups::find(*record.members, in.sender)) != GroupRole::Owner)
        return {};
    TRY(early::keep_claim(in));
    if (group.invite) // asking would tell strangers that the user is online
        return {};
    TRY(groups::ask_owner(in.state, in.db, group));
    in.after.wake_outbox();
    return {};
}

/// Processes everything that was waiting for news about the group's members.
sqlite::Result<void> take_early(const Incoming& in) {
    TRY(early::process(in));
    const auto& group = *in.envelope.conv;
    if (TRY(groups::take_kept_records(in.db, in.own(), group)))
        in.after.tell_chat_changed(group);
    return {};
}

/// A change by somebody else.
struct Change {
    const Envelope& told;
    const Roster& before;
    groups::Judgement judgement;
    Envelope record; ///< with the members who are in the group according to the judgement
};

sqlite::Result<Change> judge(const Incoming& in, const ConversationRow& group, const Roster& before,
                             const Envelope& told) {
    auto judgement = groups::judge({.own = in.own(),
                                    .members = before,
                                    .roster_ts = group.roster_ts,
                                    .by_user = in.state.own_group_changes.contains(group.id, group.roster_ts),
                                    .joined_at = group.joined_at,
                                    .removed = TRY(groups::back_unawares(in.db, before, told))},
                                   told, in.sender);
    auto record = told;
    record.members = judgement.members;
    return Change{
        .told = told, .before = before, .judgement = std::move(judgement), .record = std::move(record)};
}

/// Returns true if the group has a new photo.
sqlite::Result<bool> apply(const Incoming& in, ConversationRow& group, const Change& change) {
    const auto& [told, before, judgement, record] = change;
    group.heard_ts = std::max(group.heard_ts, record.ts);
    bool new_photo = false;
    if (judgement.removes_late)
        TRY(groups::remove_late(in.state, in.db, group, before, record, *groups::find(before, in.sender)));
    if (judgement.counts())
        new_photo = TRY(groups::apply(in.state, in.db, group, before, record, in.sender));
    else
        new_photo = TRY(fill_in(in, group, record));
    if (judgement.allowed() && !judgement.counts())
        TRY(groups::remember_named(in.db, group.id, *record.members));
    if (judgement.was_absent && !group.left)
        TRY(catch_up_on_absence(in, group, judgement.counts() ? *group.joined_at : now_ms()));
    return new_photo;
}

/// Sends others what they have missed or can't know.
sqlite::Result<void> answer(const Incoming& in, ConversationRow& group, const Change& change,
                            bool names_new_photo) {
    const auto& before = change.before;
    const auto* author = groups::find(before, in.sender);
    if (change.judgement.counts() && !group.left && !group.invite)
        TRY(groups::tell_newcomers(in.state, in.db, group, before));
    // Somebody may have told only the user of a later change, and the owner's would never count.
    if (change.judgement.verdict == groups::Verdict::Overtaken &&
        groups::role_of(*author) == GroupRole::Owner && !group.left && !group.invite)
        TRY(groups::ask_owner(in.state, in.db, group));
    return groups::answer_later(in.state, in.db, group,
                                {.author = in.sender,
                                 .record = change.told,
                                 .before = before,
                                 .may_manage = author && groups::may_manage(before, *author),
                                 .new_photo = names_new_photo});
}

/// Somebody asks about a state of the group that is later than the one its owner knows. Everybody is told
/// again what is true.
sqlite::Result<void> overtake(const Incoming& in, ConversationRow group, const Envelope& question) {
    const auto before = TRY(groups::load(in.state, in.db, group));
    const auto* asker = groups::find(before, in.sender);
    if (!asker || question.ts <= group.roster_ts || !leaves_time_for_owner(question, nullptr))
        return {};
    group.heard_ts = std::max(group.heard_ts, question.ts);
    return groups::answer_later(in.state, in.db, group,
                                {.author = in.sender,
                                 .record = question,
                                 .before = before,
                                 .may_manage = groups::may_manage(before, *asker)});
}

/// What happens after the commit.
void follow_up(const Incoming& in, const ConversationRow& group, const Change& change, bool new_photo) {
    const auto& judgement = change.judgement;
    if (judgement.counts() && !group.left && !group.invite)
        greet_newcomers(in, change.before, judgement.members);
    tell(in, group.id, new_photo);
    if (group.left)
        in.after.then([id = group.id](MessengerState& state) { calls::leave_group(state, id); });
    else if (judgement.allowed())
        in.after.then([id = group.id, ts = change.told.ts, judgement](MessengerState& state) {
            if (judgement.counts())
                state.own_group_changes.overrule(id, ts);
            if (judgement.since)
                state.own_group_changes.add_base(id, ts, *judgement.since);
            groups::change_again(state, id);
        });
}

sqlite::Result<void> update(const Incoming& in, ConversationRow group, const Envelope& told) {
    const auto before = TRY(groups::load(in.state, in.db, group));
    const auto* author = groups::find(before, in.sender);
    if (!leaves_time_for_owner(told, author) ||
        (!author && !TRY(groups::known_key(in.db, group.id, in.sender))))
        return {};
    group.roster_ts = conversations::credible_time(group.roster_ts);
    const auto change = TRY(judge(in, group, before, told));
    const bool names_new_photo = told.photo_id && told.photo_id != group.photo_id;
    const bool new_photo = TRY(apply(in, group, change));
    TRY(group.upsert(in.db));
    TRY(answer(in, group, change, names_new_photo));
    follow_up(in, group, change, new_photo);
    if (change.judgement.counts())
        return take_early(in);
    return !change.judgement.allowed() && told.ts > group.roster_ts
               ? look_into_claim(in, group, change.record)
               : sqlite::Result<void>();
}

/// A member has left, possibly some time ago.
sqlite::Result<void> take_leave(const Incoming& in, ConversationRow group, const Envelope& goodbye) {
    const auto before = TRY(groups::load(in.state, in.db, group));
    const auto* leaver = groups::find(before, in.sender);
    if (!leaver || !leaves_time_for_owner(goodbye, leaver))
        return {};
    const auto after = TRY(groups::after_leaving(in.db, before, in.sender, goodbye));
    const auto names = TRY(groups::Names::load(in.state, in.db, before, after));
    std::vector lines{fmt::format("{} left", names.who(in.sender))};
    const auto* owner = groups::owner_of(after);
    const auto* old_owner = groups::owner_of(before);
    const bool has_new_owner = owner && (!old_owner || old_owner->account != owner->account);
    if (has_new_owner)
        lines.push_back(groups::owner_line(names, owner->account));

    group.heard_ts = std::max(group.heard_ts, goodbye.ts);
    groups::take_own_place(group, *groups::find(after, in.own()));
    TRY(group.upsert(in.db));
    TRY(groups::store(in.state, in.db, group, after, groups::Keys::AsKnown));
    TRY(groups::add_removals(in.db, group.id, before, {in.sender}));
    for (const auto& line : lines)
        TRY(conversations::add_system_message(in.db, group.id, line));
    if (goodbye.members && groups::may_manage(before, *leaver))
        TRY(groups::remember_named(in.db, group.id, *goodbye.members));
    if (has_new_owner && owner->account == in.own())
        TRY(groups::tell_everybody_gone(in.state, in.db, group));
    TRY(groups::answer_later(in.state, in.db, group,
                             {.author = in.sender, .record = goodbye, .before = before}));
    tell(in, group.id, false);
    return take_early(in);
}

} // namespace

sqlite::Result<bool> incoming::group_record(const Incoming& in) {
    const auto& id = *in.envelope.conv;
    if (!is_usable_id(id) || !conversations::has_credible_time(in.envelope))
        return false;
    auto group = TRY(ConversationRow::get(in.db, id));
    const bool is_inside = group && !group->left;
    const auto record = cleaned(in.envelope);
    if (record.state == "leave") {
        if (is_inside)
            TRY(take_leave(in, std::move(*group), record));
        return false;
    }
    if (!record.members || !is_authentic(in, *record.members))
        return false;
    if (record.state == groups::question_state) {
        TRY(groups::answer_question(in.state, in.db, group, *groups::find(*record.members, in.sender),
                                    record));
        if (is_inside)
            TRY(overtake(in, std::move(*group), record));
        in.after.wake_outbox();
        in.after.then([](MessengerState& state) { state.wake_answers(); });
        return false;
    }
    if (!is_inside)
        return join(in, std::move(group), record);
    TRY(update(in, std::move(*group), record));
    return false;
}

} // namespace velmo
