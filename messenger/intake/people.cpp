#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/introductions.h"
#include "messenger/engine/own_profile.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/typing.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/contact_requests.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "messenger/records/photo_data.h"

#include <algorithm>

/// What people say about themselves.
namespace velmo {
namespace {

/// A request can only introduce its own sender, with the key that sealed it.
std::optional<contacts::Request> request_of(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.intro || envelope.account != in.sender || envelope.ik != b64url(in.key))
        return std::nullopt;
    auto intro = b64url_decode(*envelope.intro);
    if (!intro)
        return std::nullopt;
    return contacts::Request{.account = in.sender,
                             .key = in.key,
                             .name = envelope.name.value_or(std::string()),
                             .ts = envelope.ts,
                             .intro = std::move(*intro)};
}

/// The server delivers these envelopes once and in order, so their names are always new. The additional
/// minutes make them win over an earlier message whose time was slightly ahead of the clock.
sqlite::Result<bool> take_name(const Incoming& in) {
    constexpr std::int64_t times_differ = 5LL * 60 * 1000;
    const auto& [name, ts] = std::tie(in.envelope.name, in.envelope.ts);
    return name ? names::store(in.db, in.sender, *name, ts + times_differ) : sqlite::Result<bool>(false);
}

void tell_new_contact(const Incoming& in, bool chat_created) {
    in.after.refresh_watch();
    in.after.wake_outbox();
    in.after.tell(events::ContactsChanged{in.sender});
    if (chat_created)
        in.after.tell(events::ConversationChanged{in.state.direct_conversation(in.sender)});
}

/// Sends the user's name and photo again to somebody who may see them.
sqlite::Result<void> answer_question(const Incoming& in) {
    const auto audience = TRY(profile::audience(in.state, in.db));
    if (!std::ranges::binary_search(audience, in.sender) || !in.state.photo_questions.may_answer(in.sender))
        return {};
    TRY(profile::queue(in.state, in.db, {in.sender}));
    in.after.wake_outbox();
    return {};
}

/// Whether the user sees somebody's photo, which applies to contacts and members of the same group.
sqlite::Result<bool> sees_photo_of(const Incoming& in) {
    const auto contact = TRY(ContactRow::get(in.db, in.sender));
    if (contact && contact->state == ContactState::Blocked)
        return false;
    return (contact && contact->state == ContactState::Active) ||
           TRY(member_identity_key(in.db, in.sender)).has_value();
}

bool names_photo(const Envelope& envelope) {
    return envelope.photo_id && !text::longer_than(*envelope.photo_id, longest_id);
}

/// Whether the status names a different photo than the one stored here.
sqlite::Result<bool> misses_photo(const Incoming& in) {
    if (!names_photo(in.envelope) || in.envelope.photo_id->empty() || !TRY(sees_photo_of(in)))
        return false;
    const auto known = TRY(ProfilePhotoRow::get(in.db, in.sender));
    return !known || known->photo_id != in.envelope.photo_id;
}

/// Returns true if the photo changed. The old one stays if the new one is unusable or doesn't match its id.
sqlite::Result<bool> take_photo(const Incoming& in) {
    if (!names_photo(in.envelope) || !TRY(sees_photo_of(in)))
        return false;
    const auto& id = *in.envelope.photo_id;
    if (id.empty())
        return TRY(in.db.run("DELETE FROM profilePhoto WHERE account = ?", in.sender)) > 0;
    const auto known = TRY(ProfilePhotoRow::get(in.db, in.sender));
    if (known && known->photo_id == id)
        return false;
    auto photo = photos::named(id, in.envelope.photo);
    if (!photo)
        return false;
    const ProfilePhotoRow row{
        .account = in.sender, .photo_id = id, .data = std::move(*photo), .updated_at = now_ms()};
    TRY(row.upsert(in.db));
    return true;
}

} // namespace

sqlite::Result<bool> incoming::contact_request(const Incoming& in) {
    using enum contacts::RequestOutcome::Kind;
    const auto request = request_of(in);
    if (!request || !is_usable_id(in.envelope.id) || TRY(effects::known(in)))
        return false;
    const auto before = TRY(ContactRow::get(in.db, in.sender));
    const auto outcome = TRY(contacts::take_request(in.db, in.own(), *request));
    if (outcome.kind == Ignored)
        return false;
    TRY(effects::store(in, std::string())); // not tied to a chat, because it outlives the contact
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
    return before && before->state == ContactState::Pending; // each has asked the other
}

sqlite::Result<bool> incoming::contact_accept(const Incoming& in) {
    auto contact = TRY(ContactRow::get(in.db, in.sender));
    if (!contact || (contact->state != ContactState::Active && contact->state != ContactState::Pending))
        return false;
    if (!std::ranges::equal(contact->ik, in.key)) // a group may know them by another key
        return false;
    if (!is_usable_id(in.envelope.id) || TRY(effects::known(in)))
        return false;
    const bool was_asked = contact->state == ContactState::Pending;
    contact->state = ContactState::Active;
    TRY(contact->upsert(in.db));
    if (in.envelope.name && !in.envelope.name->empty())
        TRY(take_name(in));
    if (was_asked) // the user may have another name by now than the request said
        TRY(profile::queue(in.state, in.db, {in.sender}));
    TRY(effects::store(in, in.state.direct_conversation(in.sender)));
    tell_new_contact(in, TRY(conversations::make_direct(in.db, in.own(), in.sender)));
    return was_asked;
}

sqlite::Result<bool> incoming::profile(const Incoming& in) {
    if (in.envelope.conv)
        return group_photo(in);
    if (in.envelope.state == "ask") {
        TRY(answer_question(in));
        return false;
    }
    if (!is_usable_id(in.envelope.id) || TRY(effects::known(in)))
        return false;
    const bool renamed = TRY(take_name(in));
    const bool has_new_photo = TRY(take_photo(in));
    const auto conversation = in.state.direct_conversation(in.sender);
    TRY(effects::store(in, conversation));
    if (has_new_photo)
        in.after.tell(events::PhotoChanged{in.sender});
    if (renamed || has_new_photo)
        in.after.tell(events::ContactsChanged{in.sender});
    if (renamed)
        in.after.tell(events::ConversationChanged{conversation});
    return false;
}

sqlite::Result<bool> incoming::status(const Incoming& in) {
    const auto state = status_state_of(in.envelope.state.value_or(std::string()));
    if (!state || *state == StatusState::Invisible)
        return false;
    auto [text, emoji] = text::trim_clip(in.envelope.text, in.envelope.emoji);
    PeerStatus status{*state, std::move(text), std::move(emoji), in.envelope.until};
    const bool lacks_photo = TRY(misses_photo(in));
    in.after.then([sender = in.sender, status = std::move(status)](MessengerState& shared) {
        shared.presence.publish(sender, status);
        shared.emit(events::ContactStatus{sender, status});
    });
    if (lacks_photo)
        in.after.then([sender = in.sender, photo = *in.envelope.photo_id](MessengerState& shared) {
            if (!shared.photo_questions.may_ask(sender, photo))
                return;
            auto question = shared.envelope(EnvelopeType::Profile);
            question.state = "ask";
            send_now(shared, sender, question);
        });
    return false;
}

sqlite::Result<bool> incoming::typing(const Incoming& in) {
    if (!in.envelope.conv || !TRY(may_write(in.db, in.own(), *in.envelope.conv, in.sender)))
        return false;
    in.after.then([conversation = *in.envelope.conv, sender = in.sender](MessengerState& state) {
        typing::start(state, conversation, sender);
    });
    return false;
}

} // namespace velmo
