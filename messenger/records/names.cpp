#include "messenger/records/contacts.h"
#include "messenger/records/id_list.h"

namespace velmo::names {
namespace {

/// How groups call somebody. What an invitation says that the user hasn't answered doesn't count.
std::string name_in_groups(std::string_view account) {
    return fmt::format("SELECT m.name FROM member m JOIN conversation c ON c.id = m.conv "
                       "WHERE m.account = {} AND m.name IS NOT NULL AND NOT c.invite LIMIT 1",
                       account);
}

} // namespace

sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account) {
    return std::move(TRY(display_names(db, {AccountId(account)})).begin()->second);
}

sqlite::Result<std::map<AccountId, std::string>> display_names(sqlite::Connection& db,
                                                               const std::vector<AccountId>& accounts) {
    std::map<AccountId, std::string> names;
    for (const auto& account : accounts)
        names.try_emplace(account);
    using Found = std::tuple<AccountId, std::string, std::optional<std::string>>;
    auto take = [&](Found&& found) {
        const auto& [account, name, alias] = found;
        if (auto wanted = names.find(account); wanted != names.end())
            wanted->second = velmo::display_name(name, alias);
    };
    static const auto sql =
        fmt::format("SELECT wanted.value, coalesce(contact.name, knownPeer.name, ({}), ''), "
                    "coalesce(contact.alias, knownPeer.alias) FROM json_each(?) wanted "
                    "LEFT JOIN contact ON contact.account = wanted.value "
                    "LEFT JOIN knownPeer ON knownPeer.account = wanted.value",
                    name_in_groups("wanted.value"));
    TRY(db.each<Found>(take, sql, id_list(accounts)));
    return names;
}

sqlite::Result<std::optional<std::string>> announced_name(sqlite::Connection& db, std::string_view account) {
    if (auto contact = TRY(ContactRow::get(db, account)))
        return std::move(contact->name);
    if (auto known = TRY(KnownPeerRow::get(db, account)))
        return std::move(known->name);
    static const auto sql = name_in_groups("?");
    return db.first<std::string>(sql, account);
}

} // namespace velmo::names
