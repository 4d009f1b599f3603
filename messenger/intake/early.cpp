#include "messenger/intake/early.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/intake/access.h"
#include "messenger/intake/deferred.h"
#include "messenger/intake/message_intake.h"

namespace velmo::early {
namespace {

/// Anybody who knows a group's id can send something to it.
constexpr std::size_t largest = 16'384;
constexpr std::int64_t most_of_a_sender = 20;
constexpr std::int64_t most = 500;

sqlite::Result<bool> has_room(sqlite::Connection& db, const Arrival& arrival) {
    const auto [all, of_sender] = TRY((db.one<std::tuple<std::int64_t, std::int64_t>>(
        "SELECT count(*), count(*) FILTER (WHERE \"from\" = ?) FROM deferred", arrival.sender)));
    return arrival.content.size() <= largest && all < most && of_sender < most_of_a_sender;
}

/// Whether this is about a call that a group is already in. After a restart, it may have ended long ago.
bool offers_running_call(const Arrival& arrival) {
    return arrival.envelope->type == EnvelopeType::Call && arrival.envelope->since && !arrival.kept;
}

} // namespace

sqlite::Result<bool> is_early(sqlite::Connection& db, const Arrival& arrival) {
    const auto& envelope = arrival.envelope;
    if (!envelope || !envelope->conv || envelope->type == EnvelopeType::Conv ||
        conversation_kind(*envelope->conv) != ChatKind::Group || !incoming::handler_of(envelope->type))
        return false;
    const bool offers_call = offers_running_call(arrival);
    if (arrival.kind != "msg" && !offers_call)
        return false;
    const auto group = TRY(ConversationRow::get(db, *envelope->conv));
    if (!group || group->left) // strangers can't know that the user is being added
        return offers_call && TRY(identity_key(db, arrival.sender));
    return !group->invite && !TRY(is_member(db, group->id, arrival.sender));
}

sqlite::Result<void> keep(sqlite::Connection& db, const Arrival& arrival) {
    if (arrival.kept || !TRY(has_room(db, arrival)))
        return {};
    return deferred::add(db, arrival);
}

sqlite::Result<void> keep_claim(const Incoming& record) {
    TRY(record.db.run("DELETE FROM deferred WHERE conv = ? AND \"from\" = ? AND type = ?",
                      record.envelope.conv, record.sender, tag_of(EnvelopeType::Conv)));
    const auto content = record.envelope.to_json();
    return keep(record.db, {.sender = record.sender,
                            .key = record.key,
                            .kind = "msg",
                            .ts = record.envelope.ts,
                            .content = {content.begin(), content.end()},
                            .envelope = record.envelope});
}

sqlite::Result<bool> has_claimed(sqlite::Connection& db, std::string_view group, const AccountId& account) {
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM deferred WHERE conv = ? AND \"from\" = ? AND type = ?)",
                        group, account, tag_of(EnvelopeType::Conv));
}

sqlite::Result<void> process(const Incoming& record) {
    const auto& group = *record.envelope.conv;
    for (auto& arrival : TRY(deferred::of_conversation(record.db, group))) {
        TRY(deferred::remove(record.db, arrival));
        arrival.kept.reset(); // it still counts as news
        if (TRY(is_member(record.db, group, arrival.sender)))
            TRY(take_in(record.state, record.db, arrival, record.after));
    }
    return {};
}

} // namespace velmo::early
