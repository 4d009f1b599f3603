#pragma once
#include <QString>

#include <vector>

/// What stands out in a message that somebody wrote.
namespace velmo {

struct TextPart {
    qsizetype start;
    qsizetype length;
    bool operator==(const TextPart&) const = default;
};

/// The web addresses, those that begin with "www." included.
std::vector<TextPart> find_links(QStringView text);
/// Where the text fits what somebody searches for.
std::vector<TextPart> find_matches(const QString& text, const QString& query);

} // namespace velmo
