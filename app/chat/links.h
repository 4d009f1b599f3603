#pragma once
#include <QString>

#include <vector>

namespace velmo {

/// Where a link stands in a text.
struct LinkRange {
    qsizetype start;
    qsizetype length;
    bool operator==(const LinkRange&) const = default;
};

/// The web addresses in what somebody wrote, those that begin with "www." included.
std::vector<LinkRange> find_links(QStringView text);

} // namespace velmo
