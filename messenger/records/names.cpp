/*
 * Stores the names that people go by, and looks them up for display. Names are kept in two tables:
 * contact, and knownPeer for accounts met elsewhere. store() takes a name with its time and
 * updates both, while take_hearsay() merely fills gaps in knownPeer. All lookups go through read()
 * and its one query, also those for a single account.
 */
#include "messenger/records/names.h"

#include "core/file_names.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/records/id_list.h"
#include "store/rows.h"

#include <algorithm>

namespace velmo::names {
namespace {

/// An active contact may have chosen to have no name. For everybody else, a name known from elsewhere is
/// used.
constexpr std::string_view sql =
    "SELECT wanted.value, iif(contact.state = 'active', contact.name, "
    "coalesce(nullif(contact.name, ''), knownPeer.name, '')), coalesce(contact.alias, knownPeer.alias) "
    "FROM json_each(?) wanted LEFT JOIN contact ON contact.account = wanted.value "
    "LEFT JOIN knownPeer ON knownPeer.account = wanted.value";

// Every requested account gets an entry, even one that neither table knows, and repeated accounts
// share one. With with_own, the alias is taken into account as well; without it, the result is the
// announced name alone.
sqlite::Result<Names> read(sqlite::Connection& db, const std::vector<AccountId>& accounts, bool with_own) {
    Names names;
    for (const auto& account : accounts)
        names.try_emplace(account);
    using Found = std::tuple<AccountId, std::string, std::optional<std::string>>;
    auto take = [&](Found&& found) {
        auto& [account, name, alias] = found;
        if (const auto wanted = names.find(account); wanted != names.end())
            wanted->second = with_own ? velmo::display_name(name, alias) : std::move(name);
    };
    TRY(db.each<Found>(take, sql, id_list(accounts)));
    return names;
}

} // namespace

// Blank names are caught first and become empty, so shown_file_name() isn't given any.
std::string cleaned(std::string_view name, std::size_t longest) {
    return text::is_blank(name) ? std::string() : text::clip(shown_file_name(name), longest);
}

sqlite::Result<bool> store(sqlite::Connection& db, const AccountId& account, std::string_view name,
                           std::int64_t ts) {
    const auto said = cleaned(name, longest_name);
    // With a time from a clock that is ahead, this name would override all later ones.
    const auto time = std::min(ts, now_ms());
    const auto named_at =
        TRY(db.first<std::int64_t>("SELECT namedAt FROM knownPeer WHERE account = ?", account)).value_or(0);
    // Read before anything is written, to tell at the end whether the name that others see has
    // changed.
    const auto before = TRY(announced_name(db, account));
    // A name with the same time is still accepted. If the stored time is 1000, one from 900 is
    // ignored and one from 1000 is taken.
    if (named_at > time)
        return false;
    // An empty name leaves the old one in knownPeer but clears the one in contact. An active
    // contact then has no name, while for any other account the old one is still found.
    TRY(db.run("INSERT INTO knownPeer(account, name, seenAt, namedAt) VALUES (?1, ?2, ?3, ?4) "
               "ON CONFLICT (account) DO UPDATE SET name = iif(?2 = '', name, ?2), namedAt = ?4",
               account, said, now_ms(), time));
    TRY(db.run("UPDATE contact SET name = ? WHERE account = ?", said, account));
    return TRY(announced_name(db, account)) != before;
}

// Fills in a name where knownPeer has none and never replaces one. It sets no namedAt, since the
// account didn't announce this name itself, and leaves contact alone.
sqlite::Result<void> take_hearsay(sqlite::Connection& db, const AccountId& account, std::string_view name) {
    if (!name.empty())
        TRY(db.run("INSERT INTO knownPeer(account, name, seenAt) VALUES (?, ?, ?) "
                   "ON CONFLICT (account) DO UPDATE SET name = excluded.name WHERE name = ''",
                   account, cleaned(name, longest_name), now_ms()));
    return {};
}

sqlite::Result<Names> display_names(sqlite::Connection& db, const std::vector<AccountId>& accounts) {
    return read(db, accounts, true);
}

sqlite::Result<Names> announced_names(sqlite::Connection& db, const std::vector<AccountId>& accounts) {
    return read(db, accounts, false);
}

sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account) {
    // There is always a first entry, because read() makes one for each account it is asked about.
    return std::move(TRY(display_names(db, {AccountId(account)})).begin()->second);
}

sqlite::Result<std::string> announced_name(sqlite::Connection& db, std::string_view account) {
    return std::move(TRY(announced_names(db, {AccountId(account)})).begin()->second);
}

} // namespace velmo::names
