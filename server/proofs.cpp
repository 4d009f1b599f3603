#include "server/proofs.h"

#include "core/statements.h"

namespace velmo::server {

std::optional<std::string> signer_of(const json::Object* proof, std::string_view statement) {
    if (!proof)
        return std::nullopt;
    StatementProof signed_by(std::string(proof->text("pub").value_or("")),
                             std::string(proof->text("sig").value_or("")));
    auto key = verify_statement(signed_by, statement);
    return key ? std::optional(account_id(*key)) : std::nullopt;
}

} // namespace velmo::server
