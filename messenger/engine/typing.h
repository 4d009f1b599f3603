#pragma once
#include "core/identity.h"

#include <chrono>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

class MessengerState;

/// Who is typing where. Kept only in memory, with only a few entries at a time.
class TypingTable {
public:
    using Time = std::chrono::steady_clock::time_point;
    struct Entry {
        std::string conversation;
        AccountId account;
        Time last; ///< the time of the latest notice
    };

    void start(const std::string& conversation, const AccountId& account, Time time);
    /// Returns false if there was nothing to remove.
    bool remove(std::string_view conversation, std::string_view account);
    /// Removes a notice unless a newer one has followed.
    bool expire(const Entry& notice);
    std::vector<Entry> remove_all();

    /// In the order they started typing.
    std::vector<AccountId> typing_in(std::string_view conversation) const;

private:
    mutable std::mutex m_lock;
    std::vector<Entry> m_entries; ///< in the order people started typing
};

namespace typing {

/// Handles a typing notice: tells the window now, and again when 5 seconds have passed without another one.
void start(MessengerState& state, const std::string& conversation, const AccountId& account);
/// Ends a notice early because the message has arrived.
void clear(MessengerState& state, const std::string& conversation, const AccountId& account);

} // namespace typing
} // namespace velmo
