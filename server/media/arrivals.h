#pragma once
#include "core/bytes.h"
#include "server/media/time.h"

#include <map>
#include <optional>

namespace velmo::forwarding {

/// Records when a participant's packets arrived and reports that back, so that they can find out how much
/// their line can carry.
class Arrivals {
public:
    void add(std::uint16_t number, Time arrived);
    /// What arrived since the last report; nothing if no packet did. `ssrc` is one of the participant's own.
    std::optional<Bytes> report(std::uint32_t ssrc);

private:
    std::map<std::int64_t, Time> m_new; ///< by extended sequence number
    std::int64_t m_highest = -1;
    std::int64_t m_next = -1; ///< the first number not yet covered by a report
    std::uint8_t m_reports = 0;
};

} // namespace velmo::forwarding
