#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/records/contact_requests.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "store/store.h"

#include <algorithm>

namespace velmo::contacts {
namespace {

constexpr std::int64_t most_requests = 200;

/// What the secret in a contact request allows.
enum class Intro {
    Unknown,
    Known,    ///< the user has to answer
    Admitted, ///< admitted by a one-time link, which is now used up
};

sqlite::Result<Intro> judge(sqlite::Connection& db, const Bytes& intro, std::int64_t now) {
    if (TRY(Store::get_meta(db, "intro")) == intro)
        return Intro::Known;
    auto passes = TRY(load_passes(db));
    const auto pass = std::ranges::find(passes, b64url(intro), &Pass::intro);
    if (pass == passes.end() || !pass->counts_at(now))
        return Intro::Unknown;
    if (pass->used || now >= pass->until)
        return Intro::Known;
    pass->used = true;
    TRY(save_passes(db, passes));
    return Intro::Admitted;
}

sqlite::Result<void> store(sqlite::Connection& db, const ContactRow& contact, const Request& request) {
    TRY(contact.upsert(db));
    if (!request.name.empty())
        TRY(names::store(db, request.account, request.name, request.ts));
    return {};
}

sqlite::Result<bool> has_room_for_requests(sqlite::Connection& db) {
    return TRY(db.one<std::int64_t>("SELECT count(*) FROM contact WHERE state = 'request'")) < most_requests;
}

} // namespace

sqlite::Result<RequestOutcome> take_request(sqlite::Connection& db, const AccountId& own,
                                            const Request& request) {
    using enum RequestOutcome::Kind;
    const auto now = now_ms();
    auto contact = TRY(ContactRow::get(db, request.account));
    // Only the server vouches for the sender of this request, so it must not replace one that is waiting.
    if (contact && contact->state == ContactState::Request && !std::ranges::equal(contact->ik, request.key))
        return RequestOutcome{Ignored};
    const auto intro = TRY(judge(db, request.intro, now));
    const bool is_new = !contact;
    if (intro == Intro::Unknown || (contact && contact->state == ContactState::Blocked))
        return RequestOutcome{Ignored};
    if (is_new)
        contact = {.account = request.account,
                   .ik = {},
                   .name = TRY(names::announced_name(db, request.account)),
                   .state = ContactState::Request,
                   .added_at = now};
    contact->ik = {request.key.begin(), request.key.end()};

    // No answer is needed if the user sent them a request, or if they have a one-time link.
    if (contact->state == ContactState::Request && intro != Intro::Admitted) {
        if (is_new && !TRY(has_room_for_requests(db)))
            return RequestOutcome{Ignored};
        TRY(store(db, *contact, request));
        return RequestOutcome{is_new ? Requested : Repeated};
    }
    contact->state = ContactState::Active;
    TRY(store(db, *contact, request));
    return RequestOutcome{.kind = Accepted,
                          .chat_created = TRY(conversations::make_direct(db, own, request.account)),
                          .pass_used = intro == Intro::Admitted};
}

} // namespace velmo::contacts
