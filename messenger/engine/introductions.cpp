#include "messenger/engine/introductions.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

namespace velmo::contacts {
namespace {

/// What somebody needs to know about the user in order to write to them.
Envelope introduction(MessengerState& state, sqlite::Connection& db, EnvelopeType type) {
    auto envelope = state.envelope(type);
    envelope.name = settings::text(db, "name");
    envelope.ik = b64url(state.identity.x25519_public());
    envelope.account = state.account();
    return envelope;
}

} // namespace

sqlite::Result<void> queue_request(MessengerState& state, sqlite::Connection& db, const ContactLink& link) {
    auto request = introduction(state, db, EnvelopeType::ContactRequest);
    request.intro = b64url(link.intro);
    return queue_envelope(db, {link.account}, request);
}

sqlite::Result<void> queue_accept(MessengerState& state, sqlite::Connection& db, const AccountId& account) {
    return queue_envelope(db, {account}, introduction(state, db, EnvelopeType::ContactAccept));
}

} // namespace velmo::contacts
