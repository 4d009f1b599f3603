#pragma once
#include <algorithm>

namespace velmo::forwarding {

bool contains(const auto& list, const auto& value) { return std::ranges::find(list, value) != list.end(); }

} // namespace velmo::forwarding
