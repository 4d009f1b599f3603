#pragma once
#include "core/log.h"

#include <string>
#include <vector>

namespace velmo {

/// Which lines go into the log: levels by component, such as "warn,velmo_net=debug". A level alone is that of
/// all the others; a component's level is also that of its parts ("velmo::settings" belongs to "velmo").
class LogFilter {
public:
    /// What can't be understood is passed over. Errors are always logged.
    explicit LogFilter(std::string_view rules);

    bool lets_pass(log::Level level, std::string_view target) const;

private:
    struct Rule {
        std::string target; ///< empty: all
        log::Level level;
    };
    std::vector<Rule> m_rules; ///< the most precise one counts, and of two equal ones the later
};

} // namespace velmo
