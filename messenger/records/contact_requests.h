#pragma once
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// How people become contacts: by links and requests. These functions run in the caller's transaction and
/// tell nobody.
namespace velmo::contacts {

/// A one-time link admits one person within ten minutes. For 30 days after that, it works like an ordinary
/// contact link.
struct Pass {
    std::string intro; ///< the secret of the link, base64url
    std::int64_t until = 0;
    bool used = false;
    bool operator==(const Pass&) const = default;

    /// Whether the link can still be used.
    bool counts_at(std::int64_t time) const;
};
/// The oldest first. If the data can't be read, there are none.
sqlite::Result<std::vector<Pass>> load_passes(sqlite::Connection& db);
sqlite::Result<void> save_passes(sqlite::Connection& db, const std::vector<Pass>& passes);
/// Adds a one-time link and removes expired ones.
sqlite::Result<void> add_pass(sqlite::Connection& db, std::string intro, std::int64_t now);

/// A contact request whose sender and key have been authenticated.
struct Request {
    AccountId account;
    PublicKey key{};
    std::string name;
    std::int64_t ts = 0;
    Bytes intro; ///< the secret of the link that the sender used
};
struct RequestOutcome {
    enum class Kind {
        Ignored,
        Requested, ///< the user has to answer
        Repeated,  ///< the user still has to answer; the name may have changed
        Accepted,  ///< they are a contact now: call queue_accept() in the same transaction
    };
    Kind kind = Kind::Ignored;
    bool chat_created = false;
    bool pass_used = false;
};
sqlite::Result<RequestOutcome> take_request(sqlite::Connection& db, const AccountId& own,
                                            const Request& request);

} // namespace velmo::contacts
