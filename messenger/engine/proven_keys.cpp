#include "messenger/engine/proven_keys.h"

#include "core/statements.h"
#include "store/rows.h"

#include <fmt/format.h>

namespace velmo::proven_keys {
namespace {

/// Somebody may have listed a person with any number of invented keys.
constexpr int most = 8;

} // namespace

void attach_proof(Envelope& envelope, const Identity& own) {
    const auto proof = sign_statement(own, key_statement(own.x25519_public()));
    envelope.spk = proof.pub;
    envelope.sig = proof.sig;
}

sqlite::Result<bool> learn(sqlite::Connection& db, const Envelope& envelope, const AccountId& sender,
                           const PublicKey& key) {
    const auto contact = TRY(ContactRow::get(db, sender));
    if (envelope.conv || !envelope.sig || !envelope.spk ||
        (contact && contact->state != ContactState::Pending))
        return false;
    const ByteView right = key;
    if (!TRY(db.one<bool>("SELECT EXISTS (SELECT ik FROM member WHERE account = ?1 AND ik <> ?2 UNION ALL "
                          "SELECT ik FROM contact WHERE account = ?1 AND ik <> ?2)",
                          sender, right)))
        return false;
    const auto signer = verify_statement({.pub = *envelope.spk, .sig = *envelope.sig}, key_statement(key));
    if (!signer || account_id(*signer) != sender)
        return false;
    for (const auto* table : {"member", "groupPerson", "contact"})
        TRY(db.run(fmt::format("UPDATE {} SET ik = ? WHERE account = ?", table), right, sender));
    return true;
}

sqlite::Result<std::vector<Bytes>> others(sqlite::Connection& db, std::string_view account,
                                          const Bytes& known) {
    return db.all<Bytes>("SELECT DISTINCT m.ik FROM member m JOIN conversation c ON c.id = m.conv "
                         "WHERE m.account = ? AND m.ik <> ? AND NOT c.invite AND NOT c.\"left\" LIMIT ?",
                         account, known, most);
}

} // namespace velmo::proven_keys
