#pragma once
#include "core/status.h"
#include "messenger/operation.h"

#include <cstdint>
#include <string>

/// The user's own name, status and account. Read as messages are: see messenger/messages.h.
namespace velmo {

class Messenger;

/// When velmo locks an account that has a PIN, apart from the user's own wish.
enum class LockTiming : std::uint8_t {
    Immediately, ///< as soon as the user is away
    OneMinute,   ///< when they come back after a minute or more
    OnRestart,
};
/// What a notification shows.
enum class NotifyPreview : std::uint8_t { Full, Name, None };

namespace views {

/// Empty until one is set.
std::string my_name(const Messenger& messenger);
/// As it is in force now.
MyStatus my_status(const Messenger& messenger);
/// Whether the server has deleted it. What is left of it here never connects again: that would bring it back.
bool is_deleted(const Messenger& messenger);
LockTiming lock_timing(const Messenger& messenger);
NotifyPreview notify_preview(const Messenger& messenger);
/// The link of the call that the user last joined by one; may be empty. It holds the call's secret.
std::string last_call_link(const Messenger& messenger);

} // namespace views

namespace operations {

Operation<> set_name(Messenger& messenger, std::string name);
Operation<> set_status(Messenger& messenger, MyStatus status);
/// Tells whether the user is away from the computer.
Operation<> set_idle(Messenger& messenger, bool idle);
Operation<> set_lock_timing(Messenger& messenger, LockTiming timing);
Operation<> set_notify_preview(Messenger& messenger, NotifyPreview preview);
Operation<> remember_call_link(Messenger& messenger, std::string link);
/// Deletes the account on the server and stops. Whoever calls this removes the account's data afterwards;
/// after an error nothing has changed.
Operation<> delete_account(Messenger& messenger);

} // namespace operations
} // namespace velmo
