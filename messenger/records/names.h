#pragma once
#include "core/identity.h"
#include "store/sqlite.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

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

} // namespace velmo
