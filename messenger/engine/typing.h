#pragma once
#include "core/identity.h"

#include <chrono>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

class MessengerState;

/// Who is typing where, in memory only: never more than a few at once.
class TypingTable {
public:
    using Time = std::chrono::steady_clock::time_point;
    struct Entry {
        std::string conversation;
        AccountId account;
        Time last; ///< when the latest notice came
    };

    void note(const std::string& conversation, const AccountId& account, Time time);
    /// False when there was nothing to remove.
    bool remove(std::string_view conversation, std::string_view account);
    /// Removes a notice unless a newer one has followed it.
    bool expire(const Entry& notice);
    std::vector<Entry> remove_all();

    /// The earliest to begin comes first.
    std::vector<AccountId> typing_in(std::string_view conversation) const;

private:
    mutable std::mutex m_lock;
    std::vector<Entry> m_entries; ///< in the order in which people began
};

namespace typing {

/// Takes in a notice: tells the window now, and once more when 5 seconds have passed without another one.
void note(MessengerState& state, const std::string& conversation, const AccountId& account);
/// Ends a notice early, because the message has come.
void clear(MessengerState& state, const std::string& conversation, const AccountId& account);

} // namespace typing
} // namespace velmo
