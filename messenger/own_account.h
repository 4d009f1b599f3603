#pragma once
#include "core/status.h"
#include "messenger/operation.h"

#include <string>

/// The user's own name, status and account. Read as messages are: see messenger/messages.h.
namespace velmo {

class Messenger;

namespace views {

/// Empty until one is set.
std::string my_name(const Messenger& messenger);
/// As it is in force now.
MyStatus my_status(const Messenger& messenger);

} // namespace views

namespace operations {

Operation<> set_name(Messenger& messenger, std::string name);
Operation<> set_status(Messenger& messenger, MyStatus status);
/// Tells whether the user is away from the computer.
Operation<> set_idle(Messenger& messenger, bool idle);
/// Deletes the account on the server and stops. Whoever calls this removes the account's data afterwards;
/// after an error nothing has changed.
Operation<> delete_account(Messenger& messenger);

} // namespace operations
} // namespace velmo
