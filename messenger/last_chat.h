#pragma once
#include "messenger/operation.h"

#include <string>

/// The chat that was open last, for the next start. It is stored in the account's encrypted data, because its
/// id reveals two people.
namespace velmo {

class Messenger;

namespace views {
/// Empty if there is none. The chat may have been deleted since.
std::string last_chat(const Messenger& messenger);
} // namespace views

namespace operations {
Operation<> remember_chat(Messenger& messenger, std::string chat);
} // namespace operations
} // namespace velmo
