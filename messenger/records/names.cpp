#include "messenger/records/contacts.h"
#include "messenger/records/id_list.h"

namespace velmo::names {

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
    TRY(db.each<Found>(take,
                       "SELECT wanted.value, "
                       "coalesce(contact.name, knownPeer.name, (SELECT name FROM member "
                       "WHERE account = wanted.value AND name IS NOT NULL LIMIT 1), ''), "
                       "coalesce(contact.alias, knownPeer.alias) "
                       "FROM json_each(?) wanted "
                       "LEFT JOIN contact ON contact.account = wanted.value "
                       "LEFT JOIN knownPeer ON knownPeer.account = wanted.value",
                       id_list(accounts)));
    return names;
}

sqlite::Result<std::optional<std::string>> announced_name(sqlite::Connection& db, std::string_view account) {
    if (auto contact = TRY(ContactRow::get(db, account)))
        return std::move(contact->name);
    if (auto known = TRY(KnownPeerRow::get(db, account)))
        return std::move(known->name);
    return db.first<std::string>("SELECT name FROM member WHERE account = ? AND name IS NOT NULL LIMIT 1",
                                 account);
}

} // namespace velmo::names
