#pragma once
#include <QString>
#include <QStringList>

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
/// Those of these names that stand right after an "@", with it. None within a link.
std::vector<TextPart> find_mentions(const QString& text, const QStringList& names,
                                    const std::vector<TextPart>& links);
/// Where the text fits what somebody searches for.
std::vector<TextPart> find_matches(const QString& text, const QString& query);

} // namespace velmo
