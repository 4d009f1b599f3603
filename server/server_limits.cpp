#include "server/server_limits.h"

#include <array>
#include <utility>

namespace velmo {

std::int64_t* limit_named(ServerLimits& limits, std::string_view name) {
    using Limits = ServerLimits;
    static constexpr std::array<std::pair<std::string_view, std::int64_t Limits::*>, 15> names = {{
        {"offline_per_day", &Limits::offline_per_day},
        {"max_body", &Limits::max_body},
        {"wait_days", &Limits::wait_days},
        {"blobs", &Limits::blobs},
        {"blob_max", &Limits::blob_max},
        {"traffic_included", &Limits::traffic_included},
        {"max_body_always", &Limits::max_body_always},
        {"frames_per_second", &Limits::frames_per_second},
        {"sign_in_ms", &Limits::sign_in_ms},
        {"idle_ms", &Limits::idle_ms},
        {"settle_ms", &Limits::settle_ms},
        {"clean_up_ms", &Limits::clean_up_ms},
        {"direct_room_people", &Limits::direct_room_people},
        {"call_people", &Limits::call_people},
        {"host_return_ms", &Limits::host_return_ms},
    }};
    for (const auto& [known, member] : names)
        if (known == name)
            return &(limits.*member);
    return nullptr;
}

} // namespace velmo
