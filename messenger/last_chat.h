#pragma once
#include "messenger/operation.h"

#include <string>

/// The chat that was open last, for the next start. The account keeps it: it names two people.
namespace velmo {

class Messenger;

namespace views {
/// May be empty, or gone.
std::string last_chat(const Messenger& messenger);
} // namespace views

namespace operations {
Operation<> remember_chat(Messenger& messenger, std::string chat);
} // namespace operations
} // namespace velmo
