#pragma once
#include "core/identity.h"
#include "messenger/error.h"

namespace velmo {

class Store;

/// Accounts as they look after years of use, to measure and to look at velmo with.
namespace samples {

struct AccountSize {
    int chats = 200;
    int messages = 100'000;
};

/// Fills an empty account: contacts with names, one chat with each, and messages of the last two years with
/// answers, reactions, edits and read states. Some chats have unread messages. Few chats hold most of the
/// messages, and the same account comes out every time but for its ids and the day on which it ends.
Result<> fill_account(Store& store, AccountSize size = {});

/// The keys of a contact of every such account, counted from 0.
Identity contact(int number);

} // namespace samples
} // namespace velmo
