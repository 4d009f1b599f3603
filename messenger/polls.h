#pragma once
#include "core/identity.h"
#include "messenger/operation.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Polls, in chats of every kind. A poll is a message: pages of messages bring it along (MessageEntry::poll).
namespace velmo {

class Messenger;

struct PollView {
    struct Option {
        std::string text;
        std::vector<AccountId> voters; ///< the earliest first, the user with their own account
        bool mine = false;             ///< the user chose it
        bool operator==(const Option&) const = default;
    };
    std::string question;
    std::vector<Option> options;
    std::size_t voters = 0;
    bool multi = false; ///< one may choose several options
    bool mine = false;  ///< the user asks
    std::optional<std::int64_t> closed_at;
    bool operator==(const PollView&) const = default;

    bool voted() const { return std::ranges::any_of(options, &Option::mine); }
    /// Nobody sees the votes before they have given their own, but whoever asks does, and everybody once the
    /// poll is closed.
    bool shows_votes() const { return mine || closed_at || voted(); }
};

/// A question on its way out.
struct PollDraft {
    std::string question;
    std::vector<std::string> options; ///< 2 to 12 different ones; blank ones don't count
    bool multi = false;
};

namespace operations {

/// Gives the id of the new message, and NotAPoll when the question or enough options are missing.
Operation<std::string> create_poll(Messenger& messenger, std::string conversation, PollDraft poll);
/// Replaces the user's vote by these options, named by their places; none takes it back.
Operation<> vote(Messenger& messenger, std::string message, std::vector<std::int64_t> choices);
/// Closes a poll of the user's own.
Operation<> end_poll(Messenger& messenger, std::string message);

} // namespace operations
} // namespace velmo
