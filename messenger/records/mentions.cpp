/*
 * Limits the accounts that a message mentions, and converts them to and from a single column with
 * spaces between the ids. The conversion is reversible as long as no id is empty or contains a
 * space.
 */
#include "core/text.h"
#include "messenger/records/message_rows.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <ranges>

namespace velmo::mentions {
namespace {

constexpr std::size_t most_mentions = 50;
constexpr std::size_t longest_account = 64;

} // namespace

// Keeps the order of first appearance. Ids that are too long are dropped, not cut, and whatever is
// dropped doesn't count towards the 50.
std::vector<AccountId> clean(const std::vector<AccountId>& accounts) {
    std::vector<AccountId> kept;
    for (const auto& account : accounts) {
        if (kept.size() == most_mentions)
            break;
        if (!account.empty() && std::ranges::count(kept, account) == 0 &&
            !text::longer_than(account, longest_account))
            kept.push_back(account);
    }
    return kept;
}

std::optional<std::string> to_column(const std::vector<AccountId>& accounts) {
    if (accounts.empty())
        return std::nullopt;
    return fmt::format("{}", fmt::join(accounts, " "));
}

std::vector<AccountId> from_column(std::string_view column) {
    std::vector<AccountId> accounts;
    for (const auto account : column | std::views::split(' '))
        if (!account.empty())
            accounts.emplace_back(account.begin(), account.end());
    return accounts;
}

} // namespace velmo::mentions
