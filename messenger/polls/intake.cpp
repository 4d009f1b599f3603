#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/polls/votes.h"
#include "messenger/records/sent_ids.h"

/// What others send about a poll.
namespace velmo {
namespace {

sqlite::Result<bool> may_vote(const Incoming& in) {
    if (!in.envelope.conv || !in.envelope.target)
        return false;
    return may_write(in.db, in.own(), *in.envelope.conv, in.sender);
}

void tell(const Incoming& in, bool changed) {
    if (changed)
        in.after.tell(events::MessagesChanged{*in.envelope.conv});
}

} // namespace

sqlite::Result<bool> incoming::vote(const Incoming& in) {
    if (!TRY(may_vote(in)))
        return false;
    const auto poll = TRY(sent_ids::find_target(in.db, in.envelope.type, *in.envelope.conv,
                                                *in.envelope.target, in.target_author()));
    if (poll)
        tell(in, TRY(polls::vote(in.db, {.id = in.envelope.id,
                                         .ts = in.envelope.ts,
                                         .poll = *poll,
                                         .conversation = *in.envelope.conv,
                                         .voter = in.sender,
                                         .choices = in.envelope.choices.value_or(std::vector<std::int64_t>()),
                                         .record = signed_record(in.envelope, in.sender)})));
    return false;
}

sqlite::Result<bool> incoming::poll_end(const Incoming& in) {
    if (TRY(may_vote(in)))
        tell(in,
             TRY(polls::end(in.db, {.id = in.envelope.id,
                                    .ts = in.envelope.ts,
                                    .poll = TRY(sent_ids::find_message(in.db, *in.envelope.target, in.sender))
                                                .value_or(*in.envelope.target),
                                    .conversation = *in.envelope.conv,
                                    .author = in.sender,
                                    .record = signed_record(in.envelope, in.sender)})));
    return false;
}

} // namespace velmo
