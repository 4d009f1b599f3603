#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "messenger/event.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace velmo {

class MessengerState;
namespace groups {
struct AppliedPage;
enum class Teller;
} // namespace groups

/// Fetches what was said in the user's groups while they were away, or before they joined: asks one member
/// after the other for pages of the history, newest first, until nothing new arrives. After joining a group,
/// somebody else is asked again a few seconds later. Messages still on their way to the others by then are
/// sent by their authors: see newcomers.h.
class History {
public:
    /// Starts over with one group. The member who was asked before is asked last.
    void catch_up(MessengerState& state, const std::string& group,
                  const std::optional<AccountId>& asked_before = {});
    /// Continues with all groups because the link came up, or with those of a member who came online.
    void resume(MessengerState& state, const std::optional<AccountId>& member = {});
    /// Asks other members instead of somebody who went offline.
    void pass_over(MessengerState& state, const AccountId& member);
    /// The link went down, so no more answers will come.
    void forget();

    /// A member's request for a page of a group's history.
    struct Question {
        std::string mark; ///< identifies the answer
        std::optional<std::string> cursor;
    };
    /// Sends a member the page they ask for, if they may have it. The next page waits until this one has been
    /// sent: otherwise a flood of questions would hold up the user's own messages.
    void answer(MessengerState& state, const AccountId& member, const std::string& group, Question question);
    /// Processes a page if it is the one that was requested.
    static awaitable<void> process_page(std::shared_ptr<MessengerState> state, AccountId sender,
                                        Envelope page);

private:
    /// The progress for one group, with at most one question at a time.
    struct Run {
        explicit Run(AccountId first) : peer(std::move(first)), tried{peer} {}

        AccountId peer;                   ///< the member being asked
        std::string question;             ///< the mark that their answer must carry
        std::optional<std::string> place; ///< where the page starts
        std::set<AccountId> tried;        ///< members who were asked this time
        std::uint64_t news = 0;           ///< records that changed something
        int pages = 0;
        bool earlier = false; ///< also fetch what is older than the gaps since last time
        bool gaps = false;    ///< the member being asked was still catching up themselves
        bool over = false;
    };

    /// Switches to a member who hasn't been asked yet. Returns false if there is none left.
    static bool turn_to_another(Run& run, const std::vector<AccountId>& members);

    void begin(MessengerState& state, const std::string& group,
               const std::optional<AccountId>& asked_before = {});
    void ask(MessengerState& state, const std::string& group);
    bool awaits(const std::string& group, const AccountId& sender,
                const std::optional<std::string>& question);
    /// How much somebody knows who sent this page. Somebody who doesn't have the complete history makes the
    /// whole run incomplete.
    groups::Teller teller_of(const Envelope& page, const AccountId& sender);
    /// The state of the run after processing a page; nothing if it has ended in the meantime.
    std::optional<Run> go_on(MessengerState& state, const Envelope& page, const groups::AppliedPage& applied);
    /// Nobody with the complete history has come online. Once all members have been asked, what they have
    /// sent together must be enough.
    void settle_for_parts(MessengerState& state, const std::string& group);
    void ask_another(MessengerState& state, const std::string& group, const std::string& question);
    static awaitable<void> give_up_later(std::shared_ptr<MessengerState> state, std::string group,
                                         std::string question);
    static awaitable<void> ask_later(std::shared_ptr<MessengerState> state, std::string group,
                                     std::string question, bool at_once);

    static awaitable<void> answer_all(std::shared_ptr<MessengerState> state, AccountId member);
    std::optional<std::pair<std::string, Question>> next_question(const AccountId& member);

    std::mutex m_lock; ///< only held briefly
    /// By member and group. Each has one question at a time, and the newest counts.
    std::map<AccountId, std::map<std::string, Question>> m_questions;
    std::map<std::string, Run> m_runs;
    std::set<std::string> m_done; ///< groups that are complete, since the link came up
    /// Members who were still catching up when they were asked, since the link came up.
    std::map<std::string, std::set<AccountId>> m_learners;
    /// Since when members have been online, as far as the user has seen.
    std::map<AccountId, std::chrono::steady_clock::time_point> m_online_since;
};

} // namespace velmo
