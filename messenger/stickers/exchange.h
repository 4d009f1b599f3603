#pragma once
#include "core/envelope.h"
#include "core/room.h"
#include "messenger/engine/async.h"
#include "messenger/error.h"

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

/// Sends complete sticker sets from one PC to another. If somebody receives a sticker from a set they don't
/// have, they can request it from the people in that chat; somebody who has the set offers it, and it is
/// transferred directly. Nothing is stored until the set is complete.
namespace velmo {

class MessengerState;

/// The sets that are being requested from others, and offered to them. Can be used from any thread.
class StickerExchange {
public:
    struct Request {
        std::string conversation;
        AccountId author; ///< the sender of the sticker through which the user met the set
        std::chrono::steady_clock::time_point sent{};
        std::set<AccountId> people{}; ///< those who received it
        bool is_arriving = false;     ///< an offer was accepted
    };
    /// Replaces an earlier request for the set. Returns false if the set is already arriving.
    bool add_request(const std::string& set, Request request);
    std::optional<Request> request_for(const std::string& set) const;
    /// The requested sets that nobody has offered yet.
    std::vector<std::string> missing() const;
    void mark_sent(const std::string& set, const std::vector<AccountId>& people);
    /// When people will answer another request for the set, in case it was requested recently and has been
    /// removed since.
    std::chrono::steady_clock::time_point next_request(const std::string& set) const;
    /// Accepts the first offer for a set if it comes from somebody who received the request.
    bool accept_offer(const std::string& set, const AccountId& holder);
    /// The set has arrived, or can't be fetched.
    void end_request(const std::string& set);
    /// The user no longer wants the set. If it is already arriving, it is still completed.
    void withdraw_request(const std::string& set);

    /// Whether somebody may get another offer, which is limited to one every ten seconds for each set.
    bool may_offer(const std::string& set, const AccountId& asker);
    /// Lets somebody fetch a pack for a while.
    void offer(const std::string& file, std::shared_ptr<const Bytes> pack, const AccountId& account);
    void end_old_offers();
    /// The pack that is being offered to this person; null if there is none.
    std::shared_ptr<const Bytes> pack_for(const AccountId& account, std::string_view file) const;
    /// The same if it is being offered to anybody.
    std::shared_ptr<const Bytes> pack_of(std::string_view file) const;

private:
    using Clock = std::chrono::steady_clock;
    struct Offer {
        std::string file;
        AccountId account;
        std::shared_ptr<const Bytes> pack;
        Clock::time_point until;
    };
    std::shared_ptr<const Bytes> find_pack(const std::function<bool(const Offer&)>& fits) const;

    mutable std::mutex m_lock;
    std::map<std::string, Request> m_requests;
    std::map<std::string, Clock::time_point> m_sent; ///< the times of recent requests
    std::map<std::pair<std::string, AccountId>, Clock::time_point> m_answered;
    std::vector<Offer> m_offers;
};

namespace stickers {

/// Sends the request for a set to the people who may have it and are online, or only to the given person.
void send_request(MessengerState& state, const std::string& set,
                  const std::optional<AccountId>& account = {});
/// Somebody has come online who may have sets that are still missing.
void send_requests(MessengerState& state, const AccountId& account);

/// Offers a set to somebody who requested it, if it is here.
void offer(MessengerState& state, const std::string& set, const std::string& conversation,
           const AccountId& asker);
/// Fetches a set that somebody has offered.
void fetch(MessengerState& state, const std::string& set, const FileRef& file, const AccountId& holder);
/// Sends somebody the pack that was offered to them.
void serve(MessengerState& state, std::shared_ptr<const Bytes> pack, const std::string& file,
           const AccountId& account, Room room);

} // namespace stickers
} // namespace velmo
