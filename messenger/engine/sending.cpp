#include "messenger/engine/sending.h"

#include "core/ids.h"
#include "core/sealing.h"
#include "messenger/engine/state.h"

namespace velmo {
namespace {

awaitable<void> await_in_vain(awaitable<Reply> reply) { std::ignore = co_await std::move(reply); }

/// None while offline, and for people whose key isn't known.
std::optional<Bytes> seal(MessengerState& state, std::string_view to, const Envelope& envelope) {
    if (state.net.link_state() != LinkState::Online)
        return std::nullopt;
    auto key = state.store->read([&](sqlite::Connection& db) { return identity_key(db, to); });
    if (!key || !*key)
        return std::nullopt;
    auto sealed = seal_message(bytes_of(envelope.to_json()), state.identity, **key, to);
    return sealed ? std::optional(std::move(*sealed)) : std::nullopt;
}

} // namespace

void send_now(MessengerState& state, std::string_view to, const Envelope& envelope, std::string_view kind) {
    if (auto sealed = seal(state, to, envelope))
        state.spawn(await_in_vain(state.net.send_envelope(to, kind, *sealed)));
}

awaitable<void> send_and_wait(std::shared_ptr<MessengerState> state, AccountId to, Envelope envelope) {
    if (auto sealed = seal(*state, to, envelope))
        std::ignore = co_await state->net.send_envelope(to, "eph", *sealed);
}

sqlite::Result<void> queue_envelope(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                    const Envelope& envelope, const std::optional<std::string>& message) {
    const auto json = envelope.to_json();
    OutboxEntry entry;
    entry.kind = "msg";
    entry.envelope = {json.begin(), json.end()};
    entry.msg_id = message;
    entry.created_at = now_ms();
    for (const auto& recipient : recipients) {
        entry.to = recipient;
        TRY(entry.insert(db));
    }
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
    return db.all<std::string>("SELECT account FROM member WHERE conv = ?", conversation.id);
}

sqlite::Result<std::optional<Bytes>> identity_key(sqlite::Connection& db, std::string_view account) {
    auto contact = TRY(ContactRow::get(db, account));
    if (contact && contact->state != ContactState::Blocked)
        return std::move(contact->ik);
    return member_identity_key(db, account);
}

sqlite::Result<std::optional<Bytes>> member_identity_key(sqlite::Connection& db, std::string_view account) {
    return db.first<Bytes>("SELECT ik FROM member WHERE account = ? LIMIT 1", account);
}

} // namespace velmo
