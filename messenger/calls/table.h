#pragma once
#include "core/room.h"
#include "messenger/calls.h"
#include "messenger/engine/async.h"
#include "rtc/ongoing_call.h"

#include <atomic>
#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace velmo {
class MessengerState;
}

/// What the messenger knows about calls: the user's own, the ringing one and those going on in groups. Kept
/// only in memory.
namespace velmo::calls {

class OwnMedia;

/// Another person in the call, from the first sign of them.
struct Participant {
    CallMember shown{};
    bool present = false;         ///< they are in the call now, not still connecting
    std::optional<bool> mic{};    ///< nothing until they have said so
    std::optional<bool> screen{}; ///< whether they said that they are sharing one
    bool screen_comes = false;    ///< its pictures are arriving
    bool volume_known = false;    ///< the user's chosen volume was applied
    int quiet_reports = 0;        ///< consecutive ones, while they are speaking
};

struct File {
    CallFile shown{};
    std::string kind{};
    std::filesystem::path path{};       ///< as long as it is in the call's folder
    std::optional<AccountId> account{}; ///< the sender
};

/// The call that the user is in.
struct OwnCall {
    Call shown{}; ///< everything except the members and what the media report
    std::uint64_t serial = 0;
    Room room;
    AccountId caller{};     ///< who started it; nobody for calls without a chat
    std::int64_t since = 0; ///< when they did, in milliseconds since 1970
    std::map<std::string, Participant, std::less<>> people{};
    std::set<AccountId> decliners{}; ///< members of the group being called who declined
    bool welcomed = false;           ///< the others can be reached
    bool ended_elsewhere = false;    ///< somebody has declared the call over
    int departures = 0;              ///< how often others have left
    int quiet_reports = 0;           ///< for the user's own voice
    /// How long this PC had been asleep in total when somebody last joined.
    std::chrono::nanoseconds slept{};
    std::vector<events::CallChat> chat{};
    std::vector<File> files{};
    std::shared_ptr<const std::filesystem::path> folder{}; ///< for received files
    std::shared_ptr<OwnMedia> media{};
    std::unique_ptr<rtc::OngoingCall> line{};

    /// Whether anybody else is present. `but` is a person who has announced that they are leaving, and
    /// doesn't count.
    bool anybody_present(const std::optional<AccountId>& but = {}) const;
    /// Nothing about the call is stored.
    bool is_secret() const;
    /// One person called the other, and nobody else is expected.
    bool is_for_two() const;
    /// Adds somebody who isn't known yet.
    Participant& person(const std::string& peer);
    File* received_file(std::string_view id);
};

/// A call that the user can join. Mostly, somebody else started it.
struct Offer {
    std::string id;
    std::string conversation;
    AccountId caller;
    Room room;
    std::int64_t since = 0; ///< milliseconds since 1970
    bool video = false;
    bool outlives_caller = false; ///< the user has left it, or heard of it from somebody who is in it
};

struct Table {
    std::unique_ptr<OwnCall> current{};
    std::optional<Call> ended{}; ///< the previous call
    std::optional<Offer> ringing{};
    std::map<std::string, Offer, std::less<>> of_groups{}; ///< by conversation
    std::set<std::string> looked_after{};                  ///< of these, by id
    /// Who has recently declared which call over, in case the user is just joining it.
    std::deque<std::pair<std::string, AccountId>> over{};
    /// Calls of groups, with their callers, who should soon join another one that began at the same moment.
    std::set<std::pair<std::string, AccountId>> given_up{};
    std::vector<CallLink> links{}; ///< the oldest first
};

class KnownCalls {
public:
    explicit KnownCalls(const asio::any_io_executor& executor)
        : reports(asio::make_strand(executor)), turns(asio::make_strand(executor)), entering(executor) {}

    /// Reads or changes the table. The work must not block, use the database or send events.
    template <class Work> auto with(const Work& work) {
        std::lock_guard lock(m_lock);
        return work(m_table);
    }

    std::uint64_t next_serial() { return ++m_last_serial; }

    /// Reports from the call are processed here, one after the other.
    const asio::strand<asio::any_io_executor> reports;
    /// The user's actions in a call start here, in order.
    const asio::strand<asio::any_io_executor> turns;
    /// Held while the user is being put into a call, since moving from one to another takes several steps.
    AsyncLock entering;

    /// How long people wait for each other.
    struct Patience {
        std::chrono::milliseconds for_answer = std::chrono::seconds(60);
        std::chrono::milliseconds ringing = std::chrono::seconds(70); ///< if the caller says nothing more
        /// Two members of a group who begin a call within this time can't have known about each other's.
        std::chrono::milliseconds at_once = std::chrono::seconds(5);
        /// If the others should be there, but aren't.
        std::chrono::milliseconds in_empty_room = std::chrono::seconds(10);
        /// Before looking again whether anybody is in a group's call.
        std::chrono::milliseconds between_looks = std::chrono::minutes(1);
        /// After the others have declared the call over.
        std::chrono::milliseconds alone = std::chrono::seconds(4);
        /// After the only other person has disappeared.
        std::chrono::milliseconds deserted = std::chrono::minutes(1);
    };
    Patience patience;

private:
    std::mutex m_lock;
    Table m_table; ///< protected by the lock
    std::atomic<std::uint64_t> m_last_serial = 0;
};

} // namespace velmo::calls
