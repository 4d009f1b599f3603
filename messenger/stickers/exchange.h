#pragma once
#include "core/envelope.h"
#include "core/room.h"
#include "messenger/engine/async.h"
#include "messenger/error.h"

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

/// Sends complete sticker sets from one PC to another. If somebody receives a sticker from a set they don't
/// have, they can ask the people in that chat; somebody who has the set offers it, and it is transferred
/// directly. Nothing is stored until the set is complete.
namespace velmo {

class MessengerState;

/// The sets that are currently being requested and offered. Can be used from any thread.
class StickerExchange {
public:
    struct Wanted {
        std::string conversation;
        AccountId author; ///< the sender of the sticker through which the user met the set
        std::chrono::steady_clock::time_point asked{};
        std::set<AccountId> people{}; ///< the people who were asked
        bool arriving = false;        ///< an offer was accepted
    };
    /// Returns false if the set has already been requested.
    bool want(const std::string& set, Wanted wanted);
    std::optional<Wanted> wanted(const std::string& set) const;
    std::vector<std::string> sought() const; ///< The sets that nobody has offered yet.
    void note_asked(const std::string& set, const std::vector<AccountId>& people);
    /// When the people who were asked will answer again, in case they were recently asked for a set that has
    /// been removed since.
    std::chrono::steady_clock::time_point answered_again(const std::string& set) const;
    /// Accepts the first offer for a set if it comes from somebody who was asked.
    bool accept(const std::string& set, const AccountId& holder);
    /// The set has arrived, or can't be fetched.
    void end(const std::string& set);
    /// The user no longer wants the set. If it is already arriving, it is still completed.
    void give_up(const std::string& set);

    /// Whether somebody may get another answer, which is limited to one every ten seconds for each set.
    bool may_answer(const std::string& set, const AccountId& asker);
    /// Lets somebody fetch a pack for a while.
    void offer(const std::string& file, std::shared_ptr<const Bytes> pack, const AccountId& account);
    /// The pack of a file that is being offered to this person, or to anybody if none is given; otherwise
    /// null.
    std::shared_ptr<const Bytes> offered(std::string_view file,
                                         const std::optional<AccountId>& account = {}) const;
    void end_old_offers();

private:
    using Clock = std::chrono::steady_clock;
    struct Offer {
        std::string file;
        AccountId account;
        std::shared_ptr<const Bytes> pack;
        Clock::time_point until;
    };
    mutable std::mutex m_lock;
    std::map<std::string, Wanted> m_wanted;
    std::map<std::string, Clock::time_point> m_asked; ///< recently
    std::map<std::pair<std::string, AccountId>, Clock::time_point> m_answers;
    std::vector<Offer> m_offers;
};

namespace stickers {

/// Asks people who may have a wanted set and are online, or only the given person.
void ask(MessengerState& state, const std::string& set, const std::optional<AccountId>& account = {});
/// Somebody has come online who may have sets that are still missing.
void ask_for_all(MessengerState& state, const AccountId& account);

/// Offers a set to somebody who asked for it, if it is here.
void answer(MessengerState& state, const std::string& set, const std::string& conversation,
            const AccountId& asker);
/// Fetches a set that somebody has offered.
void fetch(MessengerState& state, const std::string& set, const FileRef& file, const AccountId& holder);
/// Sends somebody the pack that was offered to them.
void serve(MessengerState& state, std::shared_ptr<const Bytes> pack, const std::string& file,
           const AccountId& account, Room room);

} // namespace stickers
} // namespace velmo
