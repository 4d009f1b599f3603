#include "core/statements.h"

#include "core/base64url.h"
#include "core/labels.h"
#include "core/text.h"

#include <initializer_list>

namespace velmo {

namespace {

std::string statement_of(std::string_view label, std::initializer_list<std::string_view> fields) {
    std::string statement(label);
    for (const auto field : fields)
        statement.append("|").append(field);
    return statement;
}

} // namespace

StatementProof sign_statement(const Secret<32>& seed, const PublicKey& public_key,
                              std::string_view statement) {
    return {b64url(public_key), b64url(sign(seed, public_key, bytes_of(statement)))};
}

StatementProof sign_statement(const Identity& identity, std::string_view statement) {
    return sign_statement(identity.seed(), identity.public_key(), statement);
}

std::optional<PublicKey> verify_statement(const StatementProof& proof, std::string_view statement) {
    const auto signer = b64url_array<32>(proof.pub);
    const auto signature = b64url_array<64>(proof.sig);
    if (!signer || !signature || !verify_signature(*signer, bytes_of(statement), *signature))
        return std::nullopt;
    return signer;
}

std::string auth_statement(std::string_view nonce) { return statement_of(labels::auth, {nonce}); }

std::string join_statement(std::string_view room_id, std::string_view nonce) {
    return statement_of(labels::join, {room_id, nonce});
}

std::string place_statement(std::string_view room_id, std::string_view nonce) {
    return statement_of(labels::place, {room_id, nonce});
}

std::string host_statement(std::string_view room_id, std::string_view nonce) {
    return statement_of(labels::host, {room_id, nonce});
}

std::string relay_statement(std::string_view room_id, std::string_view nonce) {
    return statement_of(labels::relay, {room_id, nonce});
}

std::string presence_statement(std::string_view call_id, std::string_view prover, std::string_view recipient,
                               std::string_view display_name) {
    return statement_of(labels::who, {call_id, prover, recipient, display_name});
}

std::string key_statement(const PublicKey& x25519_key) {
    return statement_of(labels::key, {b64url(x25519_key)});
}

StatementProof auth_proof(const Identity& identity, std::string_view nonce) {
    return sign_statement(identity, auth_statement(nonce));
}

PresenceProof presence_proof(const Identity& identity, std::string_view call_id, std::string_view own_account,
                             std::string_view recipient, std::string_view display_name) {
    auto name = text::clip(display_name, 64);
    auto proof = sign_statement(identity, presence_statement(call_id, own_account, recipient, name));
    return {std::move(name), std::move(proof)};
}

} // namespace velmo
