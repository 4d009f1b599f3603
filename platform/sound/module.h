#pragma once
#include <string>

namespace velmo {

/// Finds a function in a module, a library beside the program that is loaded when first needed: its own
/// dependencies would slow down every start. Returns null if it can't be loaded; the log says why.
void* load_from_module(const std::string& module, const char* function);

} // namespace velmo
