#pragma once
#include "core/log.h"

#include <string>
#include <vector>

namespace velmo {

/// Selects log lines by level and component, as in "warn,velmo_net=debug". A level alone applies to all other
/// components. A component's level also applies to its parts: "velmo" includes "velmo::settings".
class LogFilter {
public:
    /// Ignores rules that it can't understand. Errors are always logged.
    explicit LogFilter(std::string_view rules);

    bool lets_pass(log::Level level, std::string_view target) const;

private:
    struct Rule {
        std::string target; ///< empty for all components
        log::Level level;
    };
    std::vector<Rule> m_rules; ///< the most specific one applies; of two equal ones, the later
};

} // namespace velmo
