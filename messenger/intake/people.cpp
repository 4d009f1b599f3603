#include "core/base64url.h"
#include "core/text.h"
#include "messenger/engine/typing.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/contacts.h"
#include "messenger/records/conversations.h"

/// What somebody tells about themselves.
namespace velmo {
namespace {

/// A request introduces nobody but its own sender, with the key that sealed it.
std::optional<contacts::Request> request_of(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.intro || envelope.account != in.sender || envelope.ik != b64url(in.key))
        return std::nullopt;
    auto intro = b64url_decode(*envelope.intro);
    if (!intro)
        return std::nullopt;
    return contacts::Request{.account = in.sender,
                             .key = in.key,
                             .name = text::clip(envelope.name.value_or(std::string()), longest_name),
                             .intro = std::move(*intro)};
}

void tell_new_contact(const Incoming& in, bool chat_created) {
    in.after.refresh_watch();
    in.after.wake_outbox();
    in.after.tell(events::ContactsChanged{in.sender});
    if (chat_created)
        in.after.tell(events::ConversationChanged{in.state.direct_conversation(in.sender)});
}

} // namespace

sqlite::Result<bool> incoming::contact_request(const Incoming& in) {
    using enum contacts::RequestOutcome::Kind;
    const auto request = request_of(in);
    if (!request || !is_usable_id(in.envelope.id) || TRY(effects::known(in)))
        return false;
    const auto outcome = TRY(contacts::take_request(in.db, in.own(), *request));
    if (outcome.kind == Ignored)
        return false;
    TRY(effects::note(in, in.state.direct_conversation(in.sender)));
    if (outcome.kind == Repeated)
        return false;
    if (outcome.kind == Requested) {
        in.after.tell(events::ContactsChanged{in.sender});
        return true;
    }
    TRY(contacts::queue_accept(in.state, in.db, in.sender));
    if (outcome.pass_used)
        in.after.tell(events::PassRedeemed{in.sender});
    tell_new_contact(in, outcome.chat_created);
    return false;
}

sqlite::Result<bool> incoming::contact_accept(const Incoming& in) {
    auto contact = TRY(ContactRow::get(in.db, in.sender));
    if (!contact || (contact->state != ContactState::Active && contact->state != ContactState::Pending))
        return false;
    if (!is_usable_id(in.envelope.id) || TRY(effects::known(in)))
        return false;
    const bool was_asked = contact->state == ContactState::Pending;
    contact->state = ContactState::Active;
    if (in.envelope.name && !in.envelope.name->empty())
        contact->name = text::clip(*in.envelope.name, longest_name);
    TRY(contact->upsert(in.db));
    TRY(effects::note(in, in.state.direct_conversation(in.sender)));
    tell_new_contact(in, TRY(conversations::make_direct(in.db, in.own(), in.sender)));
    return was_asked;
}

/// The name alone: whoever announces a photo is asked for it.
sqlite::Result<bool> incoming::profile(const Incoming& in) {
    if (!in.envelope.name || in.envelope.state == "ask" || !is_usable_id(in.envelope.id) ||
        TRY(effects::known(in)))
        return false;
    const auto changed = TRY(in.db.run("UPDATE contact SET name = ?1 WHERE account = ?2 AND name <> ?1",
                                       text::clip(*in.envelope.name, longest_name), in.sender));
    const auto conversation = in.state.direct_conversation(in.sender);
    TRY(effects::note(in, conversation));
    if (changed == 0)
        return false;
    in.after.tell(events::ContactsChanged{in.sender});
    in.after.tell(events::ConversationChanged{conversation});
    return false;
}

sqlite::Result<bool> incoming::status(const Incoming& in) {
    const auto state = status_state_of(in.envelope.state.value_or(std::string()));
    if (!state || *state == StatusState::Invisible)
        return false;
    auto [text, emoji] = text::trim_clip(in.envelope.text, in.envelope.emoji);
    PeerStatus status{*state, std::move(text), std::move(emoji), in.envelope.until};
    in.after.then([sender = in.sender, status = std::move(status)](MessengerState& shared) {
        shared.presence.publish(sender, status);
        shared.emit(events::ContactStatus{sender, status});
    });
    return false;
}

sqlite::Result<bool> incoming::typing(const Incoming& in) {
    if (!in.envelope.conv || !TRY(may_write(in.db, in.own(), *in.envelope.conv, in.sender)))
        return false;
    in.after.then([conversation = *in.envelope.conv, sender = in.sender](MessengerState& state) {
        typing::note(state, conversation, sender);
    });
    return false;
}

} // namespace velmo
