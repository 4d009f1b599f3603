#pragma once
#include "core/identity.h"
#include "messenger/error.h"
#include "store/rows.h"

#include <chrono>
#include <map>
#include <mutex>
#include <vector>

namespace velmo {

class MessengerState;

/// What the user tells others of themselves: their name and photo. Whoever sees the user may have both:
/// contacts, and the members of the groups that the user is in. A status names the photo, and those who have
/// missed it ask for it.
namespace profile {

/// Who may have the photo.
sqlite::Result<std::vector<AccountId>> audience(MessengerState& state, sqlite::Connection& db);
/// Queues name and photo inside the caller's write transaction.
sqlite::Result<void> queue(MessengerState& state, sqlite::Connection& db,
                           const std::vector<AccountId>& accounts);
/// The same for people who see the user for the first time. Nothing while the user has never had a photo.
sqlite::Result<void> introduce(MessengerState& state, sqlite::Connection& db,
                               const std::vector<AccountId>& accounts);
/// Does so some seconds later for those who are online: somebody else has just brought these people into a
/// group, and the record that tells them who is in it may still be on its way to them.
void introduce_later(MessengerState& state, std::vector<AccountId> accounts);

/// Keeps questions, such as for photos, and the answers to them rare.
class Questions {
public:
    /// False when they were asked for the same within ten minutes.
    bool may_ask(const AccountId& account, const std::string& subject);
    /// False when they got an answer within a minute.
    bool may_answer(const AccountId& account);

private:
    using Time = std::chrono::steady_clock::time_point;
    struct Asked {
        std::string subject;
        Time time;
    };
    std::mutex m_lock;
    std::map<AccountId, Asked> m_asked;
    std::map<AccountId, Time> m_answered;
};

} // namespace profile
} // namespace velmo
