#pragma once
#include "core/contact_link.h"
#include "store/rows.h"

/// What the user tells people so that they can write to each other: a name, an account and a key. These
/// functions run in the caller's write transaction.
namespace velmo {

class MessengerState;

namespace contacts {

/// Queues a contact request to the owner of a link.
sqlite::Result<void> queue_request(MessengerState& state, sqlite::Connection& db, const ContactLink& link);
/// Queues the answer that makes the user a contact on the other side, too.
sqlite::Result<void> queue_accept(MessengerState& state, sqlite::Connection& db, const AccountId& account);

} // namespace contacts
} // namespace velmo
