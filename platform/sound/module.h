#pragma once
#include <string>

namespace velmo {

/// A function of a module, which is a library that lies beside the program and is loaded when it is first
/// needed: what it stands on would make every start longer. Null when it can't be loaded; the log says why.
void* load_from_module(const std::string& module, const char* function);

} // namespace velmo
