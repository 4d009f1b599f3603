#include "messenger/records/contacts.h"

namespace velmo::names {
namespace {

sqlite::Result<std::optional<std::string>> name_in_groups(sqlite::Connection& db, std::string_view account) {
    return db.first<std::string>("SELECT name FROM member WHERE account = ? AND name IS NOT NULL LIMIT 1",
                                 account);
}

} // namespace

sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account) {
    const auto contact = TRY(ContactRow::get(db, account));
    const auto known = TRY(KnownPeerRow::get(db, account));
    if (contact)
        return velmo::display_name(contact->name, contact->alias || !known ? contact->alias : known->alias);
    if (known)
        return velmo::display_name(known->name, known->alias);
    return TRY(name_in_groups(db, account)).value_or(std::string());
}

sqlite::Result<std::optional<std::string>> announced_name(sqlite::Connection& db, std::string_view account) {
    if (auto contact = TRY(ContactRow::get(db, account)))
        return std::move(contact->name);
    if (auto known = TRY(KnownPeerRow::get(db, account)))
        return std::move(known->name);
    return name_in_groups(db, account);
}

} // namespace velmo::names
