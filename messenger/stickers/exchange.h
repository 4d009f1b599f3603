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

/// Whole sticker sets from one PC to another. Who gets a sticker of a set that isn't here asks the people of
/// that chat; somebody who has the set offers it, and it comes straight from them. Nothing of it is kept
/// until the set is whole.
namespace velmo {

class MessengerState;

/// What is asked for and offered at this moment. Any thread may use it.
class StickerExchange {
public:
    struct Wanted {
        std::string conversation;
        AccountId author; ///< of the sticker by which the user met the set
        std::chrono::steady_clock::time_point asked{};
        std::set<AccountId> people{}; ///< who were asked
        bool arriving = false;        ///< somebody's offer was taken
    };
    /// False when the set is on its way already.
    bool want(const std::string& set, Wanted wanted);
    std::optional<Wanted> wanted(const std::string& set) const;
    std::vector<std::string> sought() const; ///< of which nobody has offered anything yet
    void note_asked(const std::string& set, const std::vector<AccountId>& people);
    /// When those who were asked answer again; by then they may have been asked for a set that has gone
    /// since.
    std::chrono::steady_clock::time_point answered_again(const std::string& set) const;
    /// Takes the first offer for a set, from somebody who was asked.
    bool accept(const std::string& set, const AccountId& holder);
    /// The set has come, or can't.
    void end(const std::string& set);
    /// Nobody wants it any more. One that is arriving comes all the same.
    void give_up(const std::string& set);

    /// Whether somebody may have an answer again: not more often than every ten seconds for each set.
    bool may_answer(const std::string& set, const AccountId& asker);
    /// A pack that somebody may fetch, for a while.
    void offer(const std::string& file, std::shared_ptr<const Bytes> pack, const AccountId& account);
    std::shared_ptr<const Bytes> offered(std::string_view file, const AccountId& account) const;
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
    std::map<std::string, Clock::time_point> m_asked; ///< lately
    std::map<std::pair<std::string, AccountId>, Clock::time_point> m_answers;
    std::vector<Offer> m_offers;
};

namespace stickers {

/// Asks those who may have a wanted set and are online, or one of them alone.
void ask(MessengerState& state, const std::string& set, const std::optional<AccountId>& account = {});
/// Somebody has come online: they may have what is still missing.
void ask_for_all(MessengerState& state, const AccountId& account);

/// Offers a set that is here to somebody who has asked.
void answer(MessengerState& state, const std::string& set, const std::string& conversation,
            const AccountId& asker);
/// Fetches a set that somebody offers.
void fetch(MessengerState& state, const std::string& set, const FileRef& file, const AccountId& holder);
/// Gives somebody the pack that was offered to them.
void serve(MessengerState& state, std::shared_ptr<const Bytes> pack, const std::string& file,
           const AccountId& account, Room room);

} // namespace stickers
} // namespace velmo
