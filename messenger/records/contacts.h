#pragma once
#include "core/contact_link.h"
#include "store/rows.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Functions about people that several parts of the messenger share. They run in the caller's transaction and
/// tell nobody.
namespace velmo {

class MessengerState;

/// Who decides what somebody is called, everywhere in velmo:
///  1. the user, by a name of their own for them;
///  2. they themselves: of the names that they gave, the newest by its time;
///  3. until they have given one, whoever first listed them in a group that the user is in.
/// Nobody else: others would put their words into another one's mouth.
namespace names {

/// A name or title by somebody else, as it can stand in the middle of a sentence: on one line, and without
/// marks that turn the text around it. Otherwise, what the group's chat says of them could continue with
/// anything.
std::string cleaned(std::string_view name, std::size_t longest);

/// Somebody says what they are called, in what they sealed or signed themselves. True when that is news.
sqlite::Result<bool> take(sqlite::Connection& db, const AccountId& account, std::string_view name,
                          std::int64_t ts);
/// Somebody else says it.
sqlite::Result<void> take_hearsay(sqlite::Connection& db, const AccountId& account, std::string_view name);

using Names = std::map<AccountId, std::string>;

/// The name to show for somebody. Empty when none is known.
sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account);
/// Does the same for many people at once. The result has an entry for each of them.
sqlite::Result<Names> display_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);
/// The names that others may hear from the user: without the user's own.
sqlite::Result<std::string> announced_name(sqlite::Connection& db, std::string_view account);
sqlite::Result<Names> announced_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);

} // namespace names

namespace contacts {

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

/// Queues a contact request to the owner of a link.
sqlite::Result<void> queue_request(MessengerState& state, sqlite::Connection& db, const ContactLink& link);
/// Queues the answer that makes the user a contact on the other side, too.
sqlite::Result<void> queue_accept(MessengerState& state, sqlite::Connection& db, const AccountId& account);

} // namespace contacts
} // namespace velmo
