#include "core/text.h"
#include "messenger/messages.h"
#include "messenger/records/contacts.h"
#include "messenger/views/read.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace velmo::views {
namespace {

using Recipient = MessageReceipts::Person;

/// Owner and admins first, then by name.
sqlite::Result<std::vector<Recipient>> members(sqlite::Connection& db, const AccountId& own,
                                               std::string_view group) {
    static const auto sql = MemberRow::select_sql() + " WHERE conv = ? AND account != ? ORDER BY rowid";
    auto rows = TRY(db.all<MemberRow>(sql, group, own));
    std::vector<AccountId> accounts;
    std::ranges::transform(rows, std::back_inserter(accounts), &MemberRow::account);
    const auto names = TRY(names::display_names(db, accounts));

    std::multimap<std::pair<GroupRole, std::string>, Recipient> sorted;
    for (auto& row : rows) {
        auto name = names.at(row.account);
        if (name.empty())
            name = row.name.value_or(std::string());
        if (name.empty())
            name = "Someone";
        const std::pair place(row.role.value_or(GroupRole::Member), text::lower(name));
        sorted.emplace(place,
                       Recipient{.account = std::move(row.account), .name = std::move(name), .ts = {}});
    }
    std::vector<Recipient> members;
    std::ranges::move(sorted | std::views::values, std::back_inserter(members));
    return members;
}

sqlite::Result<std::vector<Recipient>> recipients(sqlite::Connection& db, const AccountId& own,
                                                  const ConversationRow& conversation) {
    if (conversation.kind == ChatKind::Group)
        return members(db, own, conversation.id);
    if (!conversation.peer)
        return std::vector<Recipient>();
    auto name = TRY(names::display_name(db, *conversation.peer));
    return std::vector{Recipient{.account = *conversation.peer, .name = std::move(name), .ts = {}}};
}

} // namespace

std::optional<MessageReceipts> message_receipts(const Messenger& messenger, std::string_view id) {
    return read(messenger, "receipts",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<MessageReceipts>> {
                    const auto message = TRY(MessageRow::get(db, id));
                    if (!message || !message->author.empty())
                        return std::nullopt;
                    const auto conversation = TRY(ConversationRow::get(db, message->conv));
                    if (!conversation)
                        return std::nullopt;

                    static const auto sql = ReceiptRow::select_sql() + " WHERE msg = ?";
                    std::map<AccountId, ReceiptRow> receipts;
                    for (auto& receipt : TRY(db.all<ReceiptRow>(sql, id)))
                        receipts.emplace(receipt.account, std::move(receipt));

                    MessageReceipts result;
                    for (auto& person : TRY(recipients(db, state.account(), *conversation))) {
                        const auto receipt = receipts.find(person.account);
                        auto state = MessageStatus::Sent;
                        if (receipt != receipts.end())
                            state = receipt->second.state;
                        const bool has_read = state == MessageStatus::Read;
                        const bool has_it = has_read || state == MessageStatus::Delivered;
                        if (has_it)
                            person.ts = receipt->second.ts;
                        auto& list = has_read ? result.read : has_it ? result.delivered : result.waiting;
                        list.push_back(std::move(person));
                    }
                    return result;
                })
        .value_or(std::nullopt);
}

} // namespace velmo::views
