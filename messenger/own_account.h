#pragma once
#include "core/status.h"
#include "messenger/operation.h"

#include <cstdint>
#include <string>

/// The user's own name, status and account. Read them in the same way as messages: see messenger/messages.h.
namespace velmo {

class Messenger;

/// When velmo automatically locks an account that has a PIN.
enum class LockTiming : std::uint8_t {
    Immediately, ///< as soon as the user is away
    OneMinute,   ///< when they return after a minute or more
    OnRestart,
};
/// How much a notification shows.
enum class NotifyPreview : std::uint8_t { Full, Name, None };

namespace views {

/// Empty until the user has set one.
std::string my_name(const Messenger& messenger);
/// The status in effect now.
MyStatus my_status(const Messenger& messenger);
/// Whether the server has deleted the account. What is left of it here never connects again, because that
/// would recreate it.
bool is_deleted(const Messenger& messenger);
LockTiming lock_timing(const Messenger& messenger);
NotifyPreview notify_preview(const Messenger& messenger);
/// The link of the call that the user last joined by link; may be empty. It contains the secret of that call.
std::string last_call_link(const Messenger& messenger);

} // namespace views

namespace operations {

Operation<> set_name(Messenger& messenger, std::string name);
Operation<> set_status(Messenger& messenger, MyStatus status);
/// Sets whether the user is away from the computer.
Operation<> set_idle(Messenger& messenger, bool idle);
Operation<> set_lock_timing(Messenger& messenger, LockTiming timing);
Operation<> set_notify_preview(Messenger& messenger, NotifyPreview preview);
Operation<> remember_call_link(Messenger& messenger, std::string link);
/// Deletes the account on the server and stops. The caller must then remove the account's data. If this
/// fails, nothing has changed.
Operation<> delete_account(Messenger& messenger);

} // namespace operations
} // namespace velmo
