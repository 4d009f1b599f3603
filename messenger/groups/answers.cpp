#include "messenger/groups/answers.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/log.h"
#include "core/sealing.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/change.h"
#include "messenger/groups/missing_photos.h"
#include "messenger/groups/short_record.h"
#include "messenger/groups/succession.h"
#include "messenger/records/conversations.h"
#include "messenger/records/gone_chats.h"
#include "messenger/records/id_list.h"

#include <algorithm>
#include <limits>
#include <map>
#include <ranges>
#include <utility>

namespace velmo::groups {
namespace {

constexpr std::int64_t second = 1000;
constexpr std::int64_t minute = 60 * second;
constexpr std::int64_t hour = 60 * minute;
constexpr std::int64_t day = 24 * hour;
/// Changes come in bursts, and one answer is enough for several.
constexpr std::int64_t settling = 3 * second;
constexpr std::int64_t most_outsiders = 50;
/// Somebody who doesn't know yet that they aren't allowed to make a change may make more of them, and be
/// disconnected for a few minutes.
constexpr std::int64_t first_answers = 5;
constexpr std::int64_t first_minutes = 5 * minute;
/// After they were told, until everything that was already on its way has arrived.
constexpr std::int64_t last_moments = 30 * second;
/// Before trying again to reach somebody who doesn't seem to be online.
constexpr std::chrono::minutes absence{10};
/// How long to look for somebody who never seems to be online. After that, their letter is left with the
/// server.
constexpr std::int64_t longest_search = day;
/// The due time of a letter that was left with the server. Its full form is only sent if the recipient comes
/// online after all.
constexpr auto when_online = std::numeric_limits<std::int64_t>::max();

constexpr std::string_view of_person = " WHERE conv = ? AND account = ?";

bool is_owner(const MessengerState& state, const Roster& members) {
    const auto* owner = owner_of(members);
    return owner && owner->account == state.account();
}

/// Somebody who keeps making changes that they aren't allowed to make causes one answer an hour.
sqlite::Result<std::int64_t> due_after_refusal(sqlite::Connection& db, const ConversationRow& group,
                                               const AccountId& author) {
    const auto now = now_ms();
    const auto soon = now + settling;
    if (group.answer_at && *group.answer_at <= soon) // that answer covers this change too
        return *group.answer_at;
    static const auto sql = GroupPersonRow::select_sql() + std::string(of_person);
    auto person = TRY(db.first<GroupPersonRow>(sql, group.id, author));
    if (!person)
        return now + hour;
    person->refused_at = person->refused_at.value_or(now);
    const bool may_not_know = ++person->answers <= first_answers && now < *person->refused_at + first_minutes;
    if (!may_not_know && group.answer_at)
        return *group.answer_at;
    const auto due = may_not_know ? soon : std::max(soon, person->answered_at.value_or(now) + hour);
    person->answered_at = due;
    TRY(person->upsert(db));
    return due;
}

/// Somebody who is waiting for an answer that hasn't been made yet must not get an older one: it would be
/// outdated, and yet count as their answer.
sqlite::Result<void> add_news(sqlite::Connection& db, std::string_view group, std::string_view account,
                              const Bytes& key, bool photo, std::optional<std::int64_t> ts = {},
                              std::int64_t due = 0) {
    TRY(db.run("INSERT INTO groupNews(conv, account, ik, photo, ts, due) VALUES (?, ?, ?, ?, ?, ?) "
               "ON CONFLICT (conv, account) DO UPDATE SET ik = excluded.ik, photo = photo OR excluded.photo, "
               "ts = iif(ts IS NULL, NULL, excluded.ts), due = min(due, excluded.due)",
               group, account, key, photo, ts, due));
    return {};
}

/// Somebody who isn't a member, but whom a change names, believes that they are in the group.
sqlite::Result<void> add_outsider(sqlite::Connection& db, const ConversationRow& group,
                                  const AccountId& account, const std::optional<Bytes>& named_key) {
    const auto known = TRY(known_key(db, group.id, account));
    const auto& key = known ? known : named_key;
    const auto waiting =
        TRY(db.one<std::int64_t>("SELECT count(*) FROM groupNews n WHERE conv = ? AND NOT EXISTS "
                                 "(SELECT 1 FROM member m WHERE m.conv = n.conv AND m.account = n.account)",
                                 group.id));
    return key && waiting < most_outsiders ? add_news(db, group.id, account, *key, false)
                                           : sqlite::Result<void>();
}

sqlite::Result<void> make_answer(MessengerState& state, sqlite::Connection& db, ConversationRow& group) {
    const auto members = TRY(load(state, db, group));
    group.answer_at.reset();
    if (!is_owner(state, members)) {
        TRY(db.run("DELETE FROM groupNews WHERE conv = ? AND ts IS NULL", group.id));
        return group.upsert(db);
    }
    group.roster_since = std::exchange(group.roster_ts, next_time(state, group));
    state.own_group_changes.add_base(group.id, group.roster_ts, *group.roster_since);
    TRY(group.upsert(db));
    for (const auto& member : members)
        if (auto key = b64url_decode(member.ik); key && member.account != state.account())
            TRY(add_news(db, group.id, member.account, *key, false));
    TRY(db.run("UPDATE groupNews SET ts = ? WHERE conv = ?", group.roster_ts, group.id));
    return {};
}

sqlite::Result<void> make_due_answers(MessengerState& state, sqlite::Connection& db) {
    static const auto due = ConversationRow::select_sql() + " WHERE answerAt <= ?";
    for (auto& group : TRY(db.all<ConversationRow>(due, now_ms())))
        TRY(make_answer(state, db, group));
    return {};
}

/// The record for people who aren't in the group. It says nothing except that.
Envelope without_others(const ConversationRow& group, std::int64_t ts, const Member& owner) {
    auto letter = record_about(group.id, ts);
    letter.members = {owner};
    return letter;
}

/// What the user can tell somebody about a group; nothing if it isn't up to them any more.
sqlite::Result<std::optional<Envelope>> letter_for(MessengerState& state, sqlite::Connection& db,
                                                   const GroupNewsRow& news) {
    const auto group = TRY(ConversationRow::get(db, news.conv));
    if (!group || group->left) {
        const auto gone = TRY(gone_chats::find(db, news.conv));
        if (!gone || !gone->left_at)
            return std::nullopt;
        return TRY(goodbye(state, db, news.conv, *gone->left_at, news.account));
    }
    auto record = TRY(record_of(state, db, *group));
    const auto self = record.members->front();
    if (!find(*record.members, news.account))
        return is_owner(state, *record.members) ? std::optional(without_others(*group, record.ts, self))
                                                : std::nullopt;
    if (group->invite || !may_manage(*record.members, self))
        return std::nullopt;
    if (news.photo)
        TRY(attach_photo(db, record));
    return record;
}

struct Letter {
    GroupNewsRow news;
    std::optional<Envelope> content;
    Bytes key;
};

std::string name_of(const GroupNewsRow& news) {
    return fmt::format("{}{}{}", news.conv, news.account, *news.ts);
}

/// Letters whose recipients didn't seem to be online when they were last tried, and when that was.
using Absences = std::map<std::string, std::chrono::steady_clock::time_point>;

/// The next letter for somebody who may be online, except for those that were tried already. Letters to
/// people who are certainly online come first.
sqlite::Result<std::optional<Letter>> next_letter(MessengerState& state, sqlite::Connection& db,
                                                  const std::vector<std::string>& tried,
                                                  const Absences& absences) {
    static const auto sql =
        GroupNewsRow::select_sql() +
        " WHERE ts IS NOT NULL AND conv || account || ts NOT IN (SELECT value FROM json_each(?1)) "
        "AND iif(account IN (SELECT value FROM json_each(?2)), due <= ?3 OR due = ?4, "
        "due <= ?3 AND conv || account || ts NOT IN (SELECT value FROM json_each(?5))) "
        "ORDER BY account NOT IN (SELECT value FROM json_each(?2)) LIMIT 1";
    auto news = TRY(db.first<GroupNewsRow>(sql, id_list(tried), id_list(state.presence.online()), now_ms(),
                                           when_online, id_list(std::views::keys(absences))));
    if (!news)
        return std::nullopt;
    Letter letter{.news = std::move(*news), .content = {}, .key = {}};
    letter.content = TRY(letter_for(state, db, letter.news));
    // People whom the user has blocked get it too, because they are in the same group.
    letter.key = TRY(key_of_waiting(db, letter.news.account, letter.news.ik)).value_or(letter.news.ik);
    return letter;
}

/// If somebody continues after this, they know that they aren't allowed to make changes.
sqlite::Result<void> mark_told(sqlite::Connection& db, const GroupNewsRow& news) {
    TRY(db.run("DELETE FROM groupNews WHERE conv = ? AND account = ? AND ts = ?", news.conv, news.account,
               news.ts));
    TRY(db.run("UPDATE groupPerson SET refusedAt = min(refusedAt, ?) "
               "WHERE conv = ? AND account = ? AND refusedAt IS NOT NULL",
               now_ms() + last_moments - first_minutes, news.conv, news.account));
    return {};
}

awaitable<bool> deliver(std::shared_ptr<MessengerState> state, const Letter& letter) {
    const auto& to = letter.news.account;
    const auto sealed = seal_message(bytes_of(letter.content->to_json()), state->identity, letter.key, to);
    if (!sealed)
        co_return false;
    // The letter is sent as a message that the server stores, but only to people who are connected, because
    // the server limits what it stores for the others. People who are invisible, or whom the user has
    // blocked, seem to be offline. Whether they are connected shows when a "sync" envelope, which isn't
    // stored, gets through. People who have blocked the user or left the group receive it in this way too,
    // but never seem to.
    if (!state->presence.is_online(to) && !co_await state->net.send_envelope(to, "sync", *sealed))
        co_return false;
    co_return (co_await state->net.send_envelope(to, "msg", *sealed, {{"notify", false}})).has_value();
}

/// If the recipient hasn't been online for a long time, leaves a short form of the letter with the server.
/// Otherwise it would be sent again and again to people who always seem to be offline.
void leave_with_server(MessengerState& state, const Letter& letter) {
    const auto& [news, content, key] = letter;
    const auto limits = state.net.limits();
    if (!limits || now_ms() - std::max(*news.ts, news.due) < longest_search)
        return;
    const auto left = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        const auto brief = shortened(*content, state.account(), limits->max_body - seal_overhead);
        TRY(queue_envelope(db, news.account, news.ik, brief.value_or(*content)));
        TRY(db.run("UPDATE groupNews SET due = ? WHERE conv = ? AND account = ? AND ts = ?", when_online,
                   news.conv, news.account, news.ts));
        return {};
    });
    if (left)
        state.wake_outbox();
}

awaitable<void> tell_those_online(std::shared_ptr<MessengerState> state, Absences& absences) {
    std::erase_if(absences, [now = std::chrono::steady_clock::now()](const auto& absent) {
        return now - absent.second > absence;
    });
    bool was_told = false;
    for (std::vector<std::string> tried; state->net.link_state() == LinkState::Online;) {
        const auto letter = state->store->read(
            [&](sqlite::Connection& db) { return next_letter(*state, db, tried, absences); });
        if (!letter || !*letter)
            break;
        const auto& news = (*letter)->news;
        tried.push_back(name_of(news));
        if ((*letter)->content && !co_await deliver(state, **letter)) {
            absences.insert_or_assign(name_of(news), std::chrono::steady_clock::now());
            leave_with_server(*state, **letter);
            continue;
        }
        std::ignore = state->store->write([&](sqlite::Connection& db) { return mark_told(db, news); });
        was_told = true;
    }
    if (was_told) // somebody who is no longer in the group shouldn't see when the user is online
        refresh_watch(*state);
}

} // namespace

sqlite::Result<void> remember(sqlite::Connection& db, const MemberRow& member) {
    TRY(db.run("INSERT INTO groupPerson(conv, account, ik) VALUES (?, ?, ?) ON CONFLICT (conv, account) "
               "DO UPDATE SET ik = excluded.ik, refusedAt = NULL, answeredAt = NULL, answers = 0",
               member.conv, member.account, member.ik));
    return {};
}

sqlite::Result<void> remember_named(sqlite::Connection& db, std::string_view group, const Roster& named) {
    for (const auto& member : named)
        if (const auto key = b64url_decode(member.ik))
            TRY(db.run("INSERT OR IGNORE INTO groupPerson(conv, account, ik) VALUES (?, ?, ?)", group,
                       member.account, *key));
    return {};
}

sqlite::Result<std::optional<Bytes>> known_key(sqlite::Connection& db, std::string_view group,
                                               std::string_view account) {
    return db.first<Bytes>("SELECT ik FROM groupPerson" + std::string(of_person), group, account);
}

sqlite::Result<void> answer_later(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                  const Heard& heard) {
    const auto members = TRY(load(state, db, group));
    const auto& named = heard.record.members ? *heard.record.members : Roster();
    const auto* author = find(named, heard.author);
    // Strangers can name the user as the owner of a group that they only invite them to.
    if (group.invite || !is_owner(state, members) || (author && role_of(*author) == GroupRole::Owner))
        return {};
    const auto due = heard.may_manage ? now_ms() + settling : TRY(due_after_refusal(db, group, heard.author));
    group.answer_at = std::min(group.answer_at.value_or(due), due);
    TRY(group.upsert(db));

    if (!find(members, heard.author))
        TRY(add_outsider(db, group, heard.author, std::nullopt));
    // People who were added by a change that its author shouldn't have made are out again, and nobody has
    // told them.
    for (const auto* roster : {&named, &heard.before})
        for (const auto& member : *roster)
            if (!find(members, member.account))
                TRY(add_outsider(db, group, member.account, b64url_decode(member.ik)));
    // Only those who had the photo before are certain to have its content.
    for (const auto& member : members)
        if (auto key = b64url_decode(member.ik); key && member.account != state.account() &&
                                                 (heard.new_photo || !find(heard.before, member.account)))
            TRY(add_news(db, group.id, member.account, *key, true));
    return {};
}

sqlite::Result<void> tell_everybody_gone(MessengerState& state, sqlite::Connection& db,
                                         const ConversationRow& group) {
    TRY(db.run(
        "INSERT OR IGNORE INTO groupNews(conv, account, ik) SELECT conv, account, ik FROM groupPerson p "
        "WHERE conv = ?1 AND account <> ?2 AND NOT EXISTS "
        "(SELECT 1 FROM member m WHERE m.conv = p.conv AND m.account = p.account) "
        "ORDER BY rowid DESC LIMIT ?3",
        group.id, state.account(), most_outsiders));
    return {};
}

sqlite::Result<void> answer_outsiders(MessengerState& state, sqlite::Connection& db, ConversationRow& group) {
    static const auto outsiders =
        GroupNewsRow::select_sql() +
        " WHERE conv = ?1 AND account NOT IN (SELECT account FROM member WHERE conv = ?1)";
    const auto members = TRY(load(state, db, group));
    if (!is_owner(state, members))
        return {};
    const auto answer = without_others(group, next_time(state, group), members.front());
    for (const auto& news : TRY(db.all<GroupNewsRow>(outsiders, group.id)))
        TRY(queue_envelope(db, news.account, news.ik, answer));
    return {};
}

sqlite::Result<void> tell_later(sqlite::Connection& db, const ConversationRow& group,
                                const AccountId& account, const Bytes& key) {
    // Somebody who keeps asking gets one answer to several questions.
    return add_news(db, group.id, account, key, true, group.roster_ts, now_ms() + settling);
}

awaitable<void> answer_loop(std::shared_ptr<MessengerState> state) {
    for (Absences absences;;) {
        auto made = state->store->write([&](sqlite::Connection& db) { return make_due_answers(*state, db); });
        if (!made)
            log::warn("velmo_messenger", "can't answer changes of groups: {}", made.error().text());
        co_await tell_those_online(state, absences);
        ask_for_photos(*state);
        const auto next = state->store->read([](sqlite::Connection& db) {
            return db.one<std::optional<std::int64_t>>(
                "SELECT min(at) FROM (SELECT answerAt AS at FROM conversation UNION ALL "
                "SELECT iif(due > ?1, due, ?1 + 15000) FROM groupNews)",
                now_ms());
        });
        const auto wait = next && *next ? std::clamp<std::int64_t>(**next - now_ms(), 0, minute) : minute;
        co_await state->news_bell().wait_until(std::chrono::steady_clock::now() +
                                               std::chrono::milliseconds(wait));
    }
}

} // namespace velmo::groups
