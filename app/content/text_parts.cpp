#include "app/content/text_parts.h"

#include "app/search/matching.h"
#include "core/text.h"

#include <algorithm>
#include <array>

namespace velmo {
namespace {

constexpr std::array<QStringView, 3> beginnings{u"https://", u"http://", u"www."};
/// Shorter ones are only a beginning.
constexpr int shortest = 9;

bool may_stand_before(QChar character) {
    return character.isSpace() || QStringView(u"([{<\"'").contains(character);
}

/// What ends a sentence or closes a bracket isn't part of the address.
QStringView without_closing_marks(QStringView candidate) {
    while (!candidate.isEmpty() && QStringView(u".,;:!?)]}>'\"").contains(candidate.back()))
        candidate.chop(1);
    return candidate;
}

} // namespace

std::vector<TextPart> find_links(QStringView text) {
    std::vector<TextPart> links;
    for (qsizetype start = 0; start < text.size(); ++start) {
        const QStringView rest = text.sliced(start);
        const bool begins = std::ranges::any_of(beginnings, [&](auto word) { return rest.startsWith(word); });
        if (!begins || (start > 0 && !may_stand_before(text[start - 1])))
            continue;
        const auto end = std::ranges::find_if(rest, [](QChar character) { return character.isSpace(); });
        const QStringView link = without_closing_marks(rest.first(end - rest.begin()));
        if (link.toUtf8().size() < shortest)
            continue;
        links.push_back({start, link.size()});
        start += link.size() - 1;
    }
    return links;
}

std::vector<TextPart> find_mentions(const QString& text, const QStringList& names,
                                    const std::vector<TextPart>& links) {
    std::vector<TextPart> mentions;
    for (auto at = text.indexOf('@'); !names.isEmpty() && at >= 0; at = text.indexOf('@', at + 1)) {
        const auto is_around = [at](const TextPart& link) {
            return link.start <= at && at < link.start + link.length;
        };
        // Somebody's whole name rather than their first.
        qsizetype longest = 0;
        for (const QString& name : names) {
            if (name.size() > longest &&
                QStringView(text).sliced(at + 1).startsWith(name, Qt::CaseInsensitive))
                longest = name.size();
        }
        if (longest > 0 && std::ranges::none_of(links, is_around))
            mentions.push_back({at, longest + 1});
    }
    return mentions;
}

std::vector<TextPart> find_matches(const QString& text, const QString& query) {
    std::vector<TextPart> matches;
    if (query.isEmpty())
        return matches;
    const std::string bytes = text.toStdString();
    const std::string_view whole(bytes);
    const auto units_in = [&](std::size_t from, std::size_t to) {
        return static_cast<qsizetype>(text::byte_to_utf16_offset(whole.substr(from, to - from), to - from));
    };
    // Counted on from match to match: somebody may have written thousands of them.
    std::size_t counted = 0;
    qsizetype end = 0;
    for (const search::Range& range : search::match_ranges(bytes, query.toStdString())) {
        const auto start = end + units_in(counted, range.start);
        end = start + units_in(range.start, range.end);
        counted = range.end;
        matches.push_back({start, end - start});
    }
    return matches;
}

} // namespace velmo
