#pragma once
#include "core/identity.h"

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace velmo {

/// Remembers what happened while looking for somebody who can send a received file, until it is complete.
class Searches {
public:
    /// Whether to try this person: they haven't failed to send it since they came online.
    bool may_try(const std::string& file, const AccountId& holder) const;
    void mark_tried(const std::string& file, const AccountId& holder);

    /// Whether to ask this person if they have the file: once, and again only after they come online or after
    /// a while.
    bool may_ask(const std::string& file, const AccountId& member) const;
    void mark_asked(const std::string& file, const AccountId& member);
    /// Whether somebody was asked, and nobody has offered the file since.
    bool awaits_offer(const std::string& file) const;
    /// Accepts an offer. Returns false if nobody was asked, or somebody else was faster.
    bool accept(const std::string& file, const AccountId& holder);
    std::optional<AccountId> take_offer(const std::string& file);

    /// Counts the attempts to fetch the file and returns the number of this one.
    std::size_t begin_attempt(const std::string& file);
    /// How long to wait before the next attempt; nothing if there shouldn't be one. If this attempt brought
    /// any blocks, it counts as the first failure.
    std::optional<std::chrono::seconds> pause_after_failure(const std::string& file, bool brought_blocks);
    /// Whether no other attempt has started since.
    bool was_last(const std::string& file, std::size_t attempt) const;

    /// The user wants the file now. Earlier failures don't count any more, and an attempt that is just ending
    /// is followed by another.
    void insist(const std::string& file);
    bool take_insistence(const std::string& file);

    /// Everybody may be tried and asked again.
    void begin_anew(const std::string& file);
    /// The file is complete.
    void forget(const std::string& file);
    void came_online(const AccountId& account);

private:
    using Clock = std::chrono::steady_clock;
    struct Search {
        std::set<AccountId> tried;
        std::map<AccountId, Clock::time_point> asked; ///< until somebody offers it
        std::optional<AccountId> offer;
        bool insisted = false;
        std::size_t attempts = 0;
        std::size_t failures = 0; ///< consecutive ones
    };
    const Search* find(const std::string& file) const;

    mutable std::mutex m_lock;
    std::map<std::string, Search> m_searches;
};

} // namespace velmo
