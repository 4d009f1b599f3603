#pragma once
#include <QString>
#include <QStringList>

#include <vector>

/// The parts to highlight in a message.
namespace velmo {

struct TextPart {
    qsizetype start;
    qsizetype length;
    bool operator==(const TextPart&) const = default;
};

/// Web addresses, including those that begin with "www.".
std::vector<TextPart> find_links(QStringView text);
/// Those of the given names that directly follow an "@", including it. Links are skipped.
std::vector<TextPart> find_mentions(const QString& text, const QStringList& names,
                                    const std::vector<TextPart>& links);
/// The parts that match a search.
std::vector<TextPart> find_matches(const QString& text, const QString& query);

} // namespace velmo
