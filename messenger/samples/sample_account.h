#pragma once
#include "core/identity.h"
#include "messenger/error.h"

namespace velmo {

class Store;

/// Accounts that look as if they had been used for years, for benchmarks and for looking at velmo.
namespace samples {

struct AccountSize {
    int chats = 200;
    int messages = 100'000;
};

/// Fills an empty account: named contacts, one chat with each, and messages from the last two years with
/// replies, reactions, edits and receipts. Some chats have unread messages, and a few contain most of the
/// messages. The result is always the same except for ids and the current day.
Result<> fill_account(Store& store, AccountSize size = {});

/// The keys of a contact in every such account, numbered from 0.
Identity contact(int number);

} // namespace samples
} // namespace velmo
