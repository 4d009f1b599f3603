#pragma once
#include "core/identity.h"
#include "messenger/operation.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Polls, which are possible in every kind of chat. A poll is a message, and is included in pages of messages
/// (MessageEntry::poll).
namespace velmo {

class Messenger;

struct PollView {
    struct Option {
        std::string text;
        std::vector<AccountId> voters; ///< in the order they voted; the user is listed with their own account
        bool mine = false;             ///< the user chose this option
        bool operator==(const Option&) const = default;
    };
    std::string question;
    std::vector<Option> options;
    std::size_t voters = 0;
    bool multi = false; ///< several options may be chosen
    bool mine = false;  ///< the user created the poll
    std::optional<std::int64_t> closed_at;
    bool operator==(const PollView&) const = default;

    bool voted() const { return std::ranges::any_of(options, &Option::mine); }
    /// Votes are hidden until the user has voted, unless they created the poll or it is closed.
    bool shows_votes() const { return mine || closed_at || voted(); }
};

/// A poll to be sent.
struct PollDraft {
    std::string question;
    std::vector<std::string> options; ///< 2 to 12 different ones; blank ones are ignored
    bool multi = false;
};

namespace operations {

/// Returns the id of the new message. Fails with NotAPoll if the question is missing or there aren't enough
/// options.
Operation<std::string> create_poll(Messenger& messenger, std::string conversation, PollDraft poll);
/// Replaces the user's vote with these options, given by their positions; none withdraws it.
Operation<> vote(Messenger& messenger, std::string message, std::vector<std::int64_t> choices);
/// Closes one of the user's own polls.
Operation<> end_poll(Messenger& messenger, std::string message);

} // namespace operations
} // namespace velmo
