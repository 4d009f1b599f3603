#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "store/rows.h"

#include <optional>
#include <string_view>
#include <vector>

/// The two ways of sending something to other people. What must arrive is queued: the outbox seals it, sends
/// it and retries. What is worthless a moment later is sent now or never.
namespace velmo {

class MessengerState;

/// Seals an envelope and hands it to the server. Nothing is stored, and nobody learns whether it arrived. Can
/// be called inside a transaction, but then only knows people whose key was committed before. `kind` is
/// "eph", "sync" or "call"; `extras` are for the server.
void send_now(MessengerState& state, std::string_view to, const Envelope& envelope,
              std::string_view kind = "eph", const json::Object& extras = {});
/// Like send_now(), but waits for the server's answer. Use this to send many envelopes in a row, so that they
/// don't keep the link busy. Returns false if the envelope certainly or probably reached nobody.
awaitable<bool> send_and_wait(std::shared_ptr<MessengerState> state, AccountId to, Envelope envelope,
                              std::string kind = "eph");

/// Queues an envelope within the caller's write transaction, one copy for each recipient. If a message is
/// given, the copies are that message's, and its state follows what happens to them. Call wake_outbox() after
/// the commit.
sqlite::Result<void> queue_envelope(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                    const Envelope& envelope, const std::optional<std::string>& message = {});
/// For somebody who may not be in any of the user's groups yet, or not any more.
sqlite::Result<void> queue_envelope(sqlite::Connection& db, const AccountId& recipient,
                                    const std::optional<Bytes>& key, const Envelope& envelope);

/// Call this when somebody has received the message. Rejected copies for other people no longer make it fail,
/// but wait for their recipients.
sqlite::Result<void> release_copies(sqlite::Connection& db, std::string_view message);

/// Splits message ids into lists that fit into one envelope; receivers ignore any more.
std::vector<std::vector<std::string>> in_batches(const std::vector<std::string>& messages);

/// Who receives what is sent to a conversation. Nobody, if the user left the group or hasn't joined it.
sqlite::Result<std::vector<AccountId>> recipients(sqlite::Connection& db,
                                                  const ConversationRow& conversation);
/// The same without people whom the user has blocked, who don't receive what is written there.
sqlite::Result<std::vector<AccountId>> readers(sqlite::Connection& db, const ConversationRow& conversation);

/// Whether somebody is one of the recipients.
sqlite::Result<bool> is_recipient(sqlite::Connection& db, std::string_view conversation,
                                  const AccountId& account);

/// The key of somebody who isn't a contact, as stored with the group that an envelope is about. If no group
/// is given, or it doesn't know them, any group counts that the user has joined; what a stranger's invitation
/// says about others isn't trusted elsewhere.
sqlite::Result<std::optional<Bytes>> member_identity_key(sqlite::Connection& db, std::string_view account,
                                                         const std::optional<std::string>& conversation = {});
/// The key to seal to: a contact's own, otherwise the given one.
sqlite::Result<std::optional<Bytes>> identity_key(sqlite::Connection& db, std::string_view account,
                                                  const std::optional<std::string>& conversation = {});
/// The same for an envelope that has been waiting with its key. Returns nothing if the user has blocked the
/// person in the meantime.
sqlite::Result<std::optional<Bytes>> key_of_waiting(sqlite::Connection& db, std::string_view account,
                                                    const std::optional<Bytes>& stored);

} // namespace velmo
