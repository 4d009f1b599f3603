#pragma once
#include <string>
#include <string_view>

namespace velmo {

class MessengerState;

/// Set once the server has deleted the account.
inline constexpr std::string_view deleted_account = "deleted";

namespace sqlite {
class Connection;
}

/// Small values of the account that are texts, such as the user's "name". Missing or unreadable ones count as
/// empty.
namespace settings {

std::string text(MessengerState& state, std::string_view key);
/// Reads within the caller's transaction.
std::string text(sqlite::Connection& db, std::string_view key);

} // namespace settings
} // namespace velmo
