#include "messenger/groups/change.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/ringing.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/group_lines.h"
#include "messenger/groups/newcomers.h"
#include "messenger/groups/own_changes.h"
#include "messenger/groups/removals.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/group_words.h"
#include "messenger/records/photo_data.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace velmo::groups {
namespace {

std::int64_t clamped(std::int64_t timer) { return std::clamp<std::int64_t>(timer, 0, longest_timer); }

/// Describes the changed settings, one line each.
std::vector<std::string> settings_lines(const Names& names, const AccountId& author,
                                        const ConversationRow& group, const Envelope& record) {
    std::vector<std::string> lines;
    if (record.title && group.title && record.title != group.title)
        lines.push_back(title_line(names, author, *record.title));
    if (record.history && record.history != group.history)
        lines.push_back(history_line(names, author, *record.history));
    if (record.timer && clamped(*record.timer) != group.timer)
        lines.push_back(conversations::timer_line(clamped(*record.timer)));
    return lines;
}

/// Limits how far back newcomers can claim to have joined: not before the previous change, whose list didn't
/// include them. Otherwise, anybody who manages the group could give them access to earlier messages,
/// although everybody is told that new members can't see those.
Roster with_credible_arrivals(const Roster& before, Roster after, std::int64_t last_change) {
    constexpr std::int64_t clocks_differ = 5LL * 60 * 1000;
    const auto earliest = std::min(last_change, now_ms()) - clocks_differ;
    for (auto& member : after)
        if (!find(before, member.account))
            member.added_at = std::max(member.added_at.value_or(0), earliest);
    return after;
}

/// If others are missing, the author hadn't heard that they had joined. Older programs don't name anybody.
std::vector<AccountId> removed_by(const Envelope& record, const Roster& before) {
    if (record.since)
        return record.ids.value_or(std::vector<AccountId>());
    std::vector<AccountId> missing;
    for (const auto& member : before)
        if (!find(*record.members, member.account))
            missing.push_back(member.account);
    return missing;
}

sqlite::Result<void> write_lines(sqlite::Connection& db, const ConversationRow& group,
                                 const std::vector<std::string>& lines) {
    for (const auto& line : lines)
        TRY(conversations::add_system_message(db, group.id, line));
    return {};
}

/// Each copy uses the key from the group's own list; keys named by others don't count here.
sqlite::Result<void> queue(MessengerState& state, sqlite::Connection& db, const Roster& before,
                           const Envelope& record) {
    auto for_newcomers = record;
    for_newcomers.state = "added";
    TRY(attach_photo(db, for_newcomers));
    for (const auto& member : before)
        if (member.account != state.account())
            TRY(queue_envelope(db, member.account, b64url_decode(member.ik), record));
    for (const auto& member : *record.members)
        if (!find(before, member.account))
            TRY(queue_envelope(db, member.account, b64url_decode(member.ik), for_newcomers));
    return profile::introduce(state, db, newcomers(before, *record.members));
}

} // namespace

sqlite::Result<bool> take_photo(sqlite::Connection& db, ConversationRow& group, const Envelope& record) {
    if (!record.photo_id || text::longer_than(*record.photo_id, longest_id))
        return false;
    group.photo_id = *record.photo_id;
    const auto known = TRY(ProfilePhotoRow::get(db, group.id));
    if (record.photo_id->empty() || (known && known->photo_id == record.photo_id)) {
        if (!known || !record.photo_id->empty())
            return false;
        TRY(db.run("DELETE FROM profilePhoto WHERE account = ?", group.id));
        return true;
    }
    auto photo = photos::named(*record.photo_id, record.photo);
    if (!photo)
        return false;
    const ProfilePhotoRow row{
        .account = group.id, .photo_id = *record.photo_id, .data = std::move(*photo), .updated_at = now_ms()};
    TRY(row.upsert(db));
    return true;
}

void take_own_place(ConversationRow& group, const Member& self) {
    group.my_role.reset();
    if (role_of(self) != GroupRole::Member)
        group.my_role = role_of(self);
    if (self.added_at)
        group.joined_at = self.added_at;
}

sqlite::Result<bool> apply(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                           const Roster& before, const Envelope& record, const AccountId& author) {
    const auto& after = *record.members;
    const auto names = TRY(Names::load(state, db, before, after));
    const auto last_change = std::exchange(group.roster_ts, record.ts);
    group.roster_since = record.since;
    const auto* self = find(after, state.account());
    if (!self) {
        group.left = true;
        group.roster_ts = std::min(record.ts, now_ms()); // a later time would keep the user out until then
        group.my_role.reset();
        TRY(group.upsert(db));
        TRY(group_words::forget_waiting(db, group.id));
        TRY(write_lines(db, group, {fmt::format("{} removed you", names.who(author))}));
        return false;
    }
    TRY(write_lines(db, group, roster_lines(names, author, before, after)));
    TRY(write_lines(db, group, settings_lines(names, author, group, record)));
    const bool has_new_photo = TRY(take_photo(db, group, record));
    if (has_new_photo)
        TRY(write_lines(db, group, {photo_line(names, author, !group.photo_id.empty())}));

    if (record.title)
        group.title = record.title;
    group.timer = clamped(record.timer.value_or(group.timer));
    group.history = record.history.value_or(group.history);
    take_own_place(group, *self);
    TRY(group.upsert(db));
    TRY(store(state, db, group, with_credible_arrivals(before, after, last_change), Keys::AsKnown));
    TRY(add_removals(db, group.id, before, removed_by(record, before)));
    return has_new_photo;
}

std::int64_t next_time(MessengerState& state, ConversationRow& group) {
    const auto now = state.timestamp();
    const auto next = conversations::next_time(group, now);
    if (next == now)
        return next;
    // Somebody's clock is ahead, and everybody else would use the same millisecond after theirs.
    constexpr std::int64_t shares = 256;
    const auto own = static_cast<std::int64_t>(std::hash<AccountId>()(state.account()) % shares);
    group.heard_ts += (own - next % shares + shares) % shares;
    return group.heard_ts;
}

Envelope record_about(const std::string& group, std::int64_t ts) {
    auto record = Envelope::make(EnvelopeType::Conv);
    record.ts = ts;
    record.conv = group;
    record.conv_kind = word_of(ChatKind::Group);
    return record;
}

sqlite::Result<Envelope> record_of(MessengerState& state, sqlite::Connection& db,
                                   const ConversationRow& group) {
    auto record = record_about(group.id, group.roster_ts);
    record.title = group.title;
    record.timer = group.timer;
    record.history = group.history;
    record.photo_id = group.photo_id;
    record.since = group.roster_since;
    record.members = TRY(load(state, db, group));
    return record;
}

sqlite::Result<void> attach_photo(sqlite::Connection& db, Envelope& record) {
    if (record.photo || !record.photo_id || record.photo_id->empty())
        return {};
    const auto photo = TRY(ProfilePhotoRow::get(db, *record.conv));
    if (photo && photo->photo_id == record.photo_id)
        record.photo = b64url(photo->data);
    return {};
}

namespace {

Result<> make(MessengerState& state, const std::string& id, OwnChange own) {
    std::vector<AccountId> added;
    const bool has_new_photo = TRY(state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        auto group = TRY(outgoing::conversation(db, id));
        if (group.kind != ChatKind::Group)
            return std::unexpected(MessengerError::UnknownConversation);
        auto record = TRY(record_of(state, db, group));
        record.since = group.roster_ts;
        record.ts = next_time(state, group);
        const auto unchanged = record;
        const auto& before = *unchanged.members;
        TRY(own.edit(db, record, before.front()));
        if (record == unchanged) {
            state.own_group_changes.add(id, group.roster_ts, own);
            return false;
        }
        for (const auto& member : before)
            if (!find(*record.members, member.account))
                record.ids.emplace().push_back(member.account);
        const bool has_new_photo = TRY(apply(state, db, group, before, record, state.account()));
        TRY(queue(state, db, before, record));
        TRY(tell_newcomers(state, db, group, before));
        added = newcomers(before, *record.members);
        ++own.sent;
        state.own_group_changes.add(id, record.ts, own);
        state.own_group_changes.add_base(id, record.ts, *record.since);
        return has_new_photo;
    }));
    refresh_watch(state);
    outgoing::announce(state, id);
    calls::channels::shut_out_leavers(state);
    calls::offer_to_newcomers(state, added);
    if (has_new_photo)
        state.emit(events::PhotoChanged{id});
    return {};
}

} // namespace

Result<> change(MessengerState& state, const std::string& group, Edit edit) {
    return make(state, group, {.edit = std::move(edit)});
}

void change_again(MessengerState& state, const std::string& group) {
    const auto row =
        state.store->read([&](sqlite::Connection& db) { return ConversationRow::get(db, group); });
    if (!row || !*row)
        return;
    for (auto& change : state.own_group_changes.take_missing(group, (*row)->roster_ts))
        std::ignore = make(state, group, std::move(change)); // the user may no longer be allowed to make it
}

} // namespace velmo::groups
