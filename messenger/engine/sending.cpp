#include "messenger/engine/sending.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/sealing.h"
#include "messenger/engine/proven_keys.h"
#include "messenger/engine/state.h"
#include "messenger/records/group_words.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

awaitable<void> await_in_vain(awaitable<Reply> reply) { std::ignore = co_await std::move(reply); }

/// The keys to seal an envelope to. Groups may name different keys for somebody. What people tell about
/// themselves doesn't belong to any group, so there is a copy for each key.
sqlite::Result<std::vector<Bytes>> keys_for(sqlite::Connection& db, std::string_view account,
                                            const Envelope& envelope) {
    auto key = TRY(identity_key(db, account, envelope.conv));
    if (!key)
        return std::vector<Bytes>();
    std::vector<Bytes> keys;
    keys.push_back(std::move(*key));
    const bool is_about_user =
        envelope.type == EnvelopeType::Status || envelope.type == EnvelopeType::Profile;
    const auto contact = TRY(ContactRow::get(db, account));
    if (is_about_user && !envelope.conv && !(contact && contact->state == ContactState::Active))
        for (auto& other : TRY(proven_keys::others(db, account, keys.front())))
            keys.push_back(std::move(other));
    return keys;
}

/// Returns nothing while offline, and for people whose key isn't known.
std::vector<Bytes> seal(MessengerState& state, std::string_view to, const Envelope& envelope) {
    std::vector<Bytes> copies;
    if (state.net.link_state() != LinkState::Online)
        return copies;
    const auto keys = state.store->read([&](sqlite::Connection& db) { return keys_for(db, to, envelope); });
    for (const auto& key : keys.value_or(std::vector<Bytes>()))
        if (auto sealed = seal_message(bytes_of(envelope.to_json()), state.identity, key, to))
            copies.push_back(std::move(*sealed));
    return copies;
}

sqlite::Result<std::optional<Bytes>> key_in_group(sqlite::Connection& db, std::string_view account,
                                                  const std::optional<std::string>& conversation) {
    if (conversation && conversation_kind(*conversation) == ChatKind::Group)
        for (const auto* table : {"member", "groupPerson"}) // current members first, then former ones
            if (auto key = TRY(
                    db.first<Bytes>(fmt::format("SELECT ik FROM {} WHERE conv = ? AND account = ?", table),
                                    conversation, account)))
                return key;
    return std::nullopt;
}

OutboxEntry entry_of(const Envelope& envelope) {
    const auto json = envelope.to_json();
    OutboxEntry entry;
    entry.kind = "msg";
    entry.envelope = {json.begin(), json.end()};
    entry.created_at = now_ms();
    return entry;
}

} // namespace

void send_now(MessengerState& state, std::string_view to, const Envelope& envelope, std::string_view kind,
              const json::Object& extras) {
    for (const auto& sealed : seal(state, to, envelope))
        state.spawn(await_in_vain(state.net.send_envelope(to, kind, sealed, extras)));
}

awaitable<bool> send_and_wait(std::shared_ptr<MessengerState> state, AccountId to, Envelope envelope,
                              std::string kind) {
    bool arrived = false;
    for (const auto& sealed : seal(*state, to, envelope))
        arrived |= (co_await state->net.send_envelope(to, kind, sealed)).has_value();
    co_return arrived;
}

sqlite::Result<void> queue_envelope(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                    const Envelope& envelope, const std::optional<std::string>& message) {
    if (envelope.sig && envelope.conv && !recipients.empty())
        TRY(group_words::mark_queued(db, envelope));
    auto entry = entry_of(envelope);
    entry.msg_id = message;
    for (const auto& recipient : recipients) {
        entry.to = recipient;
        const auto keys = TRY(keys_for(db, recipient, envelope));
        entry.ik = keys.empty() ? std::nullopt : std::optional(keys.front());
        TRY(entry.insert(db));
        for (const auto& another : keys | std::views::drop(1)) {
            entry.ik = another;
            TRY(entry.insert(db));
        }
    }
    return {};
}

sqlite::Result<void> queue_envelope(sqlite::Connection& db, const AccountId& recipient,
                                    const std::optional<Bytes>& key, const Envelope& envelope) {
    auto entry = entry_of(envelope);
    entry.to = recipient;
    entry.ik = key;
    return entry.insert(db);
}

sqlite::Result<void> release_copies(sqlite::Connection& db, std::string_view message) {
    TRY(db.run("UPDATE outbox SET parked = 0, attempts = 1 WHERE msgId = ? AND parked = 1", message));
    return {};
}

std::vector<std::vector<std::string>> in_batches(const std::vector<std::string>& messages) {
    constexpr std::size_t largest = 200;
    std::vector<std::vector<std::string>> batches;
    for (std::size_t start = 0; start < messages.size(); start += largest) {
        const auto end = std::min(start + largest, messages.size());
        batches.emplace_back(messages.begin() + start, messages.begin() + end);
    }
    return batches;
}

sqlite::Result<std::vector<AccountId>> recipients(sqlite::Connection& db,
                                                  const ConversationRow& conversation) {
    if (conversation.kind != ChatKind::Group)
        return conversation.peer ? std::vector{*conversation.peer} : std::vector<AccountId>();
    if (conversation.left || conversation.invite)
        return std::vector<AccountId>();
    // The newest member receives everything last. Their program may not know yet that they are in the group
    // and discard it, but then the members they ask already have it.
    return db.all<std::string>("SELECT account FROM member WHERE conv = ? ORDER BY rowid", conversation.id);
}

sqlite::Result<std::vector<AccountId>> readers(sqlite::Connection& db, const ConversationRow& conversation) {
    auto accounts = TRY(recipients(db, conversation));
    for (const auto& blocked :
         TRY(db.all<std::string>("SELECT account FROM contact WHERE state = 'blocked'")))
        std::erase(accounts, blocked);
    return accounts;
}

sqlite::Result<bool> is_recipient(sqlite::Connection& db, std::string_view conversation,
                                  const AccountId& account) {
    const auto chat = TRY(ConversationRow::get(db, conversation));
    return chat && std::ranges::count(TRY(recipients(db, *chat)), account) > 0;
}

sqlite::Result<std::optional<Bytes>> member_identity_key(sqlite::Connection& db, std::string_view account,
                                                         const std::optional<std::string>& conversation) {
    if (auto key = TRY(key_in_group(db, account, conversation)))
        return key;
    return db.first<Bytes>("SELECT m.ik FROM member m JOIN conversation c ON c.id = m.conv "
                           "WHERE m.account = ? AND c.invite = 0 LIMIT 1",
                           account);
}

sqlite::Result<std::optional<Bytes>> identity_key(sqlite::Connection& db, std::string_view account,
                                                  const std::optional<std::string>& conversation) {
    const auto contact = TRY(ContactRow::get(db, account));
    if (contact && contact->state == ContactState::Active)
        return contact->ik;
    // Until they answer the user's request, their key only comes from a link that somebody else may have made
    // up. So it doesn't replace the one that a group knows.
    if (contact && contact->state == ContactState::Pending)
        return TRY(key_in_group(db, account, conversation)).value_or(contact->ik);
    auto key = TRY(member_identity_key(db, account, conversation));
    return key || !contact || contact->state == ContactState::Blocked ? std::move(key) : contact->ik;
}

sqlite::Result<std::optional<Bytes>> key_of_waiting(sqlite::Connection& db, std::string_view account,
                                                    const std::optional<Bytes>& stored) {
    const auto contact = TRY(ContactRow::get(db, account));
    if (contact && contact->state == ContactState::Blocked)
        return std::nullopt;
    const bool is_active = contact && contact->state == ContactState::Active;
    return stored && !is_active ? stored : TRY(identity_key(db, account));
}

} // namespace velmo
