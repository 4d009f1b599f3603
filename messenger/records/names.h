#pragma once
#include "core/identity.h"
#include "store/sqlite.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

/// The rules for how somebody is called, everywhere in velmo. The first available name counts:
///  1. the name that the user gave them;
///  2. the name that they gave themselves most recently;
///  3. the name under which somebody first listed them in one of the user's groups.
/// Names from anybody else are ignored: otherwise, people could put words into each other's mouths.
namespace names {

/// Prepares a name or title by somebody else for use in the middle of a sentence: puts it on one line, and
/// removes marks that change the direction of the surrounding text. Otherwise, lines in a group's chat could
/// be made to say anything.
std::string cleaned(std::string_view name, std::size_t longest);

/// Stores the name that somebody gives themselves in something they sealed or signed. Returns true if it is
/// new.
sqlite::Result<bool> store(sqlite::Connection& db, const AccountId& account, std::string_view name,
                           std::int64_t ts);
/// Stores a name that somebody else gives them.
sqlite::Result<void> take_hearsay(sqlite::Connection& db, const AccountId& account, std::string_view name);

using Names = std::map<AccountId, std::string>;

/// The name to show for somebody; empty if none is known.
sqlite::Result<std::string> display_name(sqlite::Connection& db, std::string_view account);
/// Does the same for many people at once. The result has an entry for each of them.
sqlite::Result<Names> display_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);
/// The names that the user's program may tell others: without those that the user gave.
sqlite::Result<std::string> announced_name(sqlite::Connection& db, std::string_view account);
sqlite::Result<Names> announced_names(sqlite::Connection& db, const std::vector<AccountId>& accounts);

} // namespace names

} // namespace velmo
