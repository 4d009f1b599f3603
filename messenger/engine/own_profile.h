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

/// What the user tells others about themselves: their name and photo. Everybody who can see the user may have
/// both: contacts, and the members of the user's groups. The status names the current photo, and people who
/// missed it ask for it.
namespace profile {

/// Everybody who may have the photo.
sqlite::Result<std::vector<AccountId>> audience(MessengerState& state, sqlite::Connection& db);
/// Queues name and photo within the caller's write transaction.
sqlite::Result<void> queue(MessengerState& state, sqlite::Connection& db,
                           const std::vector<AccountId>& accounts);
/// Does the same for people who see the user for the first time. Does nothing if the user has never had a
/// photo.
sqlite::Result<void> introduce(MessengerState& state, sqlite::Connection& db,
                               const std::vector<AccountId>& accounts);
/// Does that a few seconds later, for those who are online: these people have just been added to a group, and
/// the record that tells them who is in it may not have arrived yet.
void introduce_later(MessengerState& state, std::vector<AccountId> accounts);

/// Limits how often questions, for example for photos, are asked and answered.
class Questions {
public:
    /// Returns false if they were asked the same thing within the last ten minutes.
    bool may_ask(const AccountId& account, const std::string& subject);
    /// Returns false if they got an answer within the last minute.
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
