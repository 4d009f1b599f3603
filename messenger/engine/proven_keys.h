#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/sqlite.h"

/// Members of a group learn each other's keys from whoever added them, who may have named a wrong one. So
/// what people tell about themselves comes with a signature for their key, which only they can make.
namespace velmo::proven_keys {

void attach_proof(Envelope& envelope, const Identity& own);
/// Corrects the keys that groups and links name for the sender of an envelope, if it proves another one.
/// Active contacts keep theirs. Returns true if the proof is valid and was needed. Runs in the caller's write
/// transaction.
sqlite::Result<bool> learn(sqlite::Connection& db, const Envelope& envelope, const AccountId& sender,
                           const PublicKey& key);

/// The keys that groups name for somebody who isn't an active contact, apart from this one.
sqlite::Result<std::vector<Bytes>> others(sqlite::Connection& db, std::string_view account,
                                          const Bytes& known);

} // namespace velmo::proven_keys
