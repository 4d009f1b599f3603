#pragma once
#include "core/contact_link.h"
#include "store/rows.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What several parts of the messenger do with people. Everything runs in the caller's transaction and tells
/// nobody.
namespace velmo {

class MessengerState;

/// Who decides what somebody is called, everywhere in velmo:
///  1. the user, by a name of their own for them;
///  2. they themselves: of the names that they gave, the newest by its time;
///  3. until they have given one, whoever first listed them in a group that the user is in.
/// Nobody else: others would put their words into another one's mouth.
namespace names {

/// Somebody says what they are called, in what they sealed or signed themselves. True when that is news.
sqlite::Result<bool> take(sqlite::Connection& db, const AccountId& account, std::string_view name,
                          std::int64_t ts);
/// Somebody else says it.
sqlite::Result<void> take_hearsay(sqlite::Connection& db, const AccountId& account, std::string_view name);

using Names = std::map<AccountId, std::string>;

/// The name to show for somebody. Empty when none is known.
sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account);
/// The same for many people at once. Each of them has an entry.
sqlite::Result<Names> display_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);
/// The names that others may hear from the user: without the user's own.
sqlite::Result<std::string> announced_name(sqlite::Connection& db, std::string_view account);
sqlite::Result<Names> announced_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);

} // namespace names

namespace contacts {

/// A one-time link admits one person within ten minutes. After that it counts as an ordinary link for 30
/// days.
struct Pass {
    std::string intro; ///< the link's secret, base64url
    std::int64_t until = 0;
    bool used = false;
    bool operator==(const Pass&) const = default;

    /// Whether it is still worth anything.
    bool counts_at(std::int64_t time) const;
};
/// The oldest first. What can't be read counts as no passes.
sqlite::Result<std::vector<Pass>> load_passes(sqlite::Connection& db);
sqlite::Result<void> save_passes(sqlite::Connection& db, const std::vector<Pass>& passes);
/// Makes a pass and forgets those that are worth nothing any more.
sqlite::Result<void> add_pass(sqlite::Connection& db, std::string intro, std::int64_t now);

/// A contact request whose sender and key are authenticated.
struct Request {
    AccountId account;
    PublicKey key{};
    std::string name;
    std::int64_t ts = 0;
    Bytes intro; ///< the secret of the link that was used
};
struct RequestOutcome {
    enum class Kind {
        Ignored,
        Requested, ///< the user has to answer
        Repeated,  ///< the user has to answer still; the name may be new
        Accepted,  ///< a contact now: call queue_accept() in the same transaction
    };
    Kind kind = Kind::Ignored;
    bool chat_created = false;
    bool pass_used = false;
};
sqlite::Result<RequestOutcome> take_request(sqlite::Connection& db, const AccountId& own,
                                            const Request& request);

/// Queues the question whether the owner of a link wants to be a contact.
sqlite::Result<void> queue_request(MessengerState& state, sqlite::Connection& db, const ContactLink& link);
/// Queues the answer that makes the other side a contact too.
sqlite::Result<void> queue_accept(MessengerState& state, sqlite::Connection& db, const AccountId& account);

} // namespace contacts
} // namespace velmo
