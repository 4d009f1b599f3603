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

/// What the messenger knows of calls: the one that the user is in, the one that rings, and those that groups
/// are in. It lives in memory alone.
namespace velmo::calls {

class OwnMedia;

/// Somebody else in the call, from the first that was heard of them.
struct Participant {
    CallMember shown{};
    bool present = false;         ///< they are in the call now, and not on their way into it
    std::optional<bool> mic{};    ///< none until they said so
    std::optional<bool> screen{}; ///< whether they said that they share one
    bool screen_comes = false;    ///< its pictures arrive here
    bool volume_known = false;    ///< the user's choice was applied
    int quiet_reports = 0;        ///< in a row, while they speak
};

struct File {
    CallFile shown{};
    std::string kind{};
    std::filesystem::path path{};       ///< as long as it lies in the call's folder
    std::optional<AccountId> account{}; ///< who sent it
};

/// The call that the user is in.
struct RunningCall {
    Call shown{}; ///< all but the members and what the media tell
    std::uint64_t serial = 0;
    Room room;
    std::map<std::string, Participant, std::less<>> people{};
    std::set<AccountId> decliners{}; ///< members of the group that the user rings
    bool welcomed = false;           ///< the others can be met
    bool ended_elsewhere = false;    ///< somebody said that it is over
    int departures = 0;              ///< of the others
    int quiet_reports = 0;           ///< the user's own
    /// How long this PC had slept when somebody last came.
    std::chrono::nanoseconds slept{};
    std::vector<events::CallChat> chat{};
    std::vector<File> files{};
    std::shared_ptr<const std::filesystem::path> folder{}; ///< for what others send
    std::shared_ptr<OwnMedia> media{};
    std::unique_ptr<rtc::OngoingCall> line{};

    /// Somebody may be counted out who has said that they leave.
    bool anybody_present(const std::optional<AccountId>& but = {}) const;
    /// Nothing of it is kept.
    bool is_secret() const;
    /// One person called the other, and nobody else is expected.
    bool is_for_two() const;
    /// Makes somebody known who isn't.
    Participant& person(const std::string& peer);
    File* received_file(std::string_view id);
};

/// A call that somebody else began.
struct Offer {
    std::string id;
    std::string conversation;
    AccountId caller;
    Room room;
    std::int64_t since = 0; ///< milliseconds since 1970
    bool video = false;
};

struct Table {
    std::unique_ptr<RunningCall> current{};
    std::optional<Call> ended{}; ///< the one before
    std::optional<Offer> ringing{};
    std::map<std::string, Offer, std::less<>> of_groups{}; ///< by conversation
    /// Who has lately said of which call that it is over: the user may be on their way into it.
    std::deque<std::pair<std::string, AccountId>> over{};
    std::vector<CallLink> links{}; ///< the oldest first
};

class Calls {
public:
    explicit Calls(const asio::any_io_executor& executor)
        : reports(asio::make_strand(executor)), turns(asio::make_strand(executor)), entering(executor) {}

    /// Looks something up or changes it. The work must not wait, touch the database or send an event.
    template <class Work> auto with(Work work) {
        std::lock_guard lock(m_lock);
        return work(m_table);
    }

    std::uint64_t next_serial() { return ++m_last_serial; }

    /// What the call tells is taken in here, one thing after the other.
    const asio::strand<asio::any_io_executor> reports;
    /// What the user does in a call begins here, in their order.
    const asio::strand<asio::any_io_executor> turns;
    /// Held by whoever leads the user into a call: from one into another there are several steps.
    AsyncLock entering;

    /// How long people wait for each other.
    struct Patience {
        std::chrono::milliseconds for_answer = std::chrono::seconds(60);
        std::chrono::milliseconds ringing = std::chrono::seconds(70); ///< when the caller says nothing more
        std::chrono::milliseconds in_empty_room = std::chrono::seconds(10); ///< where the others should be
        std::chrono::milliseconds alone = std::chrono::seconds(4); ///< after the others said that it is over
        std::chrono::milliseconds deserted = std::chrono::minutes(1); ///< after the only other one has gone
    };
    Patience patience;

private:
    std::mutex m_lock;
    Table m_table; ///< behind the lock
    std::atomic<std::uint64_t> m_last_serial = 0;
};

} // namespace velmo::calls
