#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "messenger/event.h"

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
} // namespace groups

/// Catches up on what was said in the user's groups while they were away, or before they came: asks one
/// member after the other for pages of the history, the newest first, until nothing new comes. Whoever has
/// come into a group asks somebody else once more some seconds later. What is still on its way to the others
/// by then comes from its authors: see newcomers.h.
class History {
public:
    /// Begins anew with one group. Who was asked before is asked last.
    void catch_up(MessengerState& state, const std::string& group,
                  const std::optional<AccountId>& asked_before = {});
    /// Goes on with all groups, because the link came up, or with those of somebody who came online.
    void resume(MessengerState& state, const std::optional<AccountId>& member = {});
    /// Asks others instead of somebody who went offline.
    void pass_over(MessengerState& state, const AccountId& member);
    /// The link went down: nobody answers any more.
    void forget();

    /// What a member asks for: a page of a group's history.
    struct Question {
        std::string mark; ///< for the answer
        std::optional<std::string> cursor;
    };
    /// Sends somebody the page that they ask for, if they may have it. The next one has to wait until it has
    /// left: a flood of questions would keep the user's own messages from going out.
    void answer(MessengerState& state, const AccountId& member, const std::string& group, Question question);
    /// Takes in a page if it is the one that was asked for.
    static awaitable<void> take(std::shared_ptr<MessengerState> state, AccountId sender, Envelope page);

private:
    /// What is under way for one group. There is never more than one question at a time.
    struct Run {
        explicit Run(AccountId first) : peer(std::move(first)), tried{peer} {}

        AccountId peer;                   ///< who is asked
        std::string question;             ///< the mark that their answer has to carry
        std::optional<std::string> place; ///< where the page begins
        std::set<AccountId> tried;        ///< this time
        std::uint64_t news = 0;           ///< records that changed something
        int pages = 0;
        bool earlier = false; ///< beyond what is missing since the last time
        bool gaps = false;    ///< the one who is asked was still catching up themselves
        bool over = false;
    };

    /// Lets somebody be asked who wasn't yet. False when nobody is left.
    static bool turn_to_another(Run& run, const std::vector<AccountId>& members);

    void begin(MessengerState& state, const std::string& group,
               const std::optional<AccountId>& asked_before = {});
    void ask(MessengerState& state, const std::string& group);
    bool awaits(const std::string& group, const AccountId& sender,
                const std::optional<std::string>& question);
    /// Whether a page, or one before it, came from somebody who doesn't have all of the history.
    bool has_gaps(const Envelope& page);
    /// How the run stands behind a page that was taken in; none when it has ended meanwhile.
    std::optional<Run> go_on(MessengerState& state, const Envelope& page, const groups::AppliedPage& applied);
    /// Nobody who knows it all has come: what the others have told together must do.
    void settle_for_parts(MessengerState& state, const std::string& group);
    void ask_another(MessengerState& state, const std::string& group, const std::string& question);
    static awaitable<void> give_up_later(std::shared_ptr<MessengerState> state, std::string group,
                                         std::string question);
    static awaitable<void> ask_later(std::shared_ptr<MessengerState> state, std::string group,
                                     std::string question, bool at_once);

    static awaitable<void> answer_all(std::shared_ptr<MessengerState> state, AccountId member);
    std::optional<std::pair<std::string, Question>> next_question(const AccountId& member);

    std::mutex m_lock; ///< held for a look-up only
    /// By member and group, of which each has one question at a time: the newest counts.
    std::map<AccountId, std::map<std::string, Question>> m_questions;
    std::map<std::string, Run> m_runs;
    std::set<std::string> m_done; ///< groups, since the link came up
    /// Who was still catching up themselves when they were asked, since the link came up.
    std::map<std::string, std::set<AccountId>> m_learners;
};

} // namespace velmo
