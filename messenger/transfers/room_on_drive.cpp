#include "messenger/transfers/room_on_drive.h"

#include "platform/free_space.h"

#include <utility>

namespace velmo {

bool has_room(const std::filesystem::path& folder, std::int64_t bytes) {
    constexpr std::int64_t left_for_others = 64LL << 20;
    const auto free = free_space_at(folder);
    return !free || std::cmp_greater_equal(*free, bytes + left_for_others);
}

} // namespace velmo
