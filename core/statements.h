#pragma once
#include "core/identity.h"

#include <optional>
#include <string>
#include <string_view>

/// Signed statements: a label and some fields, joined by vertical bars, signed with an Ed25519 key.
namespace velmo {

struct StatementProof {
    std::string pub; ///< the signer's public key, base64url
    std::string sig; ///< the signature, base64url
    bool operator==(const StatementProof&) const = default;
};

StatementProof sign_statement(const Identity& identity, std::string_view statement);
StatementProof sign_statement(const Secret<32>& seed, const PublicKey& public_key,
                              std::string_view statement);

/// The signer's key, if the proof is valid for the statement.
std::optional<PublicKey> verify_statement(const StatementProof& proof, std::string_view statement);

/// The text that each proof signs. Signer and verifier build the same one.
std::string auth_statement(std::string_view nonce);
std::string join_statement(std::string_view room_id, std::string_view nonce);
std::string place_statement(std::string_view room_id, std::string_view nonce);
std::string host_statement(std::string_view room_id, std::string_view nonce);
std::string relay_statement(std::string_view room_id, std::string_view nonce);
std::string presence_statement(std::string_view call_id, std::string_view prover, std::string_view recipient,
                               std::string_view display_name);
/// Says which key somebody receives messages with.
std::string key_statement(const PublicKey& x25519_key);

/// Answers the account server's challenge.
StatementProof auth_proof(const Identity& identity, std::string_view nonce);

struct PresenceProof {
    std::string name; ///< as signed: at most 64 grapheme clusters
    StatementProof proof;
};
/// Proves to one participant of a call who we are.
PresenceProof presence_proof(const Identity& identity, std::string_view call_id, std::string_view own_account,
                             std::string_view recipient, std::string_view display_name);

} // namespace velmo
