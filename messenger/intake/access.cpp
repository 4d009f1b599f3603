#include "messenger/intake/access.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/sending.h"
#include "messenger/limits.h"
#include "messenger/records/gone_chats.h"

namespace velmo {
namespace {

sqlite::Result<bool> is_contact(sqlite::Connection& db, const AccountId& account) {
    const auto contact = TRY(ContactRow::get(db, account));
    return contact && contact->state == ContactState::Active;
}

} // namespace

sqlite::Result<Sender> find_sender(sqlite::Connection& db, std::string_view account,
                                   const std::optional<std::string>& conversation) {
    auto contact = TRY(ContactRow::get(db, account));
    const bool blocked = contact && contact->state == ContactState::Blocked;
    // Blocked people who were never contacts may only be known from a link that somebody made up.
    const bool is_proven =
        contact && (contact->state == ContactState::Active || (blocked && !contact->stranger));
    if (is_proven)
        return Sender{.key = std::move(contact->ik), .blocked = blocked};
    if (contact && contact->state == ContactState::Pending)
        return Sender{.key = TRY(identity_key(db, account, conversation))};
    auto key = TRY(member_identity_key(db, account, conversation));
    if (!key && blocked && !contact->ik.empty())
        key = std::move(contact->ik);
    return Sender{.key = std::move(key), .blocked = blocked};
}

sqlite::Result<bool> is_member(sqlite::Connection& db, std::string_view group, const AccountId& account) {
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM member m JOIN conversation c ON c.id = m.conv "
                        "WHERE m.conv = ? AND m.account = ? AND c.kind = 'group' AND NOT c.\"left\" "
                        "AND NOT c.invite)",
                        group, account);
}

sqlite::Result<bool> may_write(sqlite::Connection& db, const AccountId& own, std::string_view conversation,
                               const AccountId& sender) {
    if (!is_usable_id(conversation))
        return false;
    switch (conversation_kind(conversation)) {
    case ChatKind::Group:
        return is_member(db, conversation, sender);
    case ChatKind::Direct:
        return conversation == direct_conversation_id(own, sender) && TRY(is_contact(db, sender));
    case ChatKind::Secret:
        break;
    }
    const auto secret = TRY(ConversationRow::get(db, conversation));
    return secret ? secret->peer == sender : TRY(is_contact(db, sender));
}

sqlite::Result<std::optional<ConversationRow>> open_conversation(sqlite::Connection& db, const AccountId& own,
                                                                 const std::string& conversation,
                                                                 const AccountId& sender) {
    if (!TRY(may_write(db, own, conversation, sender)))
        return std::nullopt;
    auto row = TRY(ConversationRow::get(db, conversation));
    if (!row) {
        row = ConversationRow::make(conversation, conversation_kind(conversation), sender, now_ms());
        TRY(gone_chats::restore(db, *row));
        TRY(row->insert(db));
    }
    return row;
}

std::optional<SignedBytes> signed_record(const Envelope& envelope, const AccountId& sender) {
    if (!envelope.sig || !envelope.spk)
        return std::nullopt;
    auto signature = b64url_decode(*envelope.sig);
    auto key = b64url_decode(*envelope.spk);
    const auto record = record_body(envelope, sender);
    if (!signature || !key || !record)
        return std::nullopt;
    const auto text = record->to_json();
    if (!GroupRecord::verify(bytes_of(text), *signature, *key))
        return std::nullopt;
    return SignedBytes{
        .rec = {text.begin(), text.end()}, .sig = std::move(*signature), .spk = std::move(*key)};
}

bool is_usable_id(std::string_view id) { return !text::longer_than(id, longest_id); }

} // namespace velmo
