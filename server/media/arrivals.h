#pragma once
#include "core/bytes.h"
#include "server/media/time.h"

#include <map>
#include <optional>

namespace velmo::forwarding {

/// Notes when a member's packets came and tells it, so that it finds out how much its line takes.
class Arrivals {
public:
    void note(std::uint16_t number, Time arrived);
    /// What came since the last report; none when nothing did. SSRC is one of the member's own.
    std::optional<Bytes> report(std::uint32_t ssrc);

private:
    std::map<std::int64_t, Time> m_new; ///< by the number with its rounds
    std::int64_t m_highest = -1;
    std::int64_t m_next = -1; ///< the first number that no report has covered
    std::uint8_t m_reports = 0;
};

} // namespace velmo::forwarding
