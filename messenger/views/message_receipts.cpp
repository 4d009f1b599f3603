#include "messenger/views/message_receipts.h"

#include "core/text.h"
#include "messenger/engine/read.h"
#include "messenger/records/id_list.h"
#include "messenger/records/names.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace velmo::views {
namespace {

using Recipient = MessageReceipts::Person;

/// Owner and admins first, then sorted by name.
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
} // namespace velmo::views

namespace velmo {

sqlite::Result<std::map<std::string, MessageReceipts, std::less<>>>
load_receipts(const MessengerState& state, sqlite::Connection& db, std::string_view conversation,
              const std::vector<std::string>& messages) {
    std::map<std::string, MessageReceipts, std::less<>> result;
    const auto row = TRY(ConversationRow::get(db, conversation));
    if (!row)
        return result;
    static const auto sql = ReceiptRow::select_sql() + " WHERE msg IN (SELECT value FROM json_each(?))";
    std::map<std::pair<std::string, AccountId>, ReceiptRow> receipts;
    TRY(db.each<ReceiptRow>(
        [&](ReceiptRow&& receipt) {
            auto key = std::pair(receipt.msg, receipt.account);
            receipts.emplace(std::move(key), std::move(receipt));
        },
        sql, id_list(messages)));

    const auto people = TRY(views::recipients(db, state.account(), *row));
    for (const auto& message : messages) {
        auto& lists = result[message];
        for (auto person : people) {
            const auto receipt = receipts.find(std::pair(message, person.account));
            const MessageStatus state =
                receipt == receipts.end() ? MessageStatus::Sent : MessageStatus(receipt->second.state);
            const bool has_it = state == MessageStatus::Read || state == MessageStatus::Delivered;
            if (has_it)
                person.ts = receipt->second.ts;
            auto& list = state == MessageStatus::Read ? lists.read : has_it ? lists.delivered : lists.waiting;
            list.push_back(std::move(person));
        }
    }
    return result;
}

std::optional<MessageReceipts> views::message_receipts(const Messenger& messenger, std::string_view id) {
    return read(messenger, "receipts",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<MessageReceipts>> {
                    const auto message = TRY(MessageRow::get(db, id));
                    if (!message || !message->author.empty())
                        return std::nullopt;
                    auto receipts = TRY(load_receipts(state, db, message->conv, {message->id}));
                    return receipts.empty() ? std::nullopt
                                            : std::optional(std::move(receipts.begin()->second));
                })
        .value_or(std::nullopt);
}

} // namespace velmo
