#include "app/content/text_parts.h"

#include "app/search/matching.h"
#include "core/text.h"

#include <algorithm>
#include <array>

namespace velmo {
namespace {

constexpr std::array<QStringView, 3> beginnings{u"https://", u"http://", u"www."};
/// Anything shorter is only the beginning of a link.
constexpr int shortest = 9;

/// Whether this is a letter or mark of a script without spaces between its words, such as Thai and Chinese.
/// They often stand right next to a link.
bool needs_no_space(QChar character) {
    return (character >= u'\u0E00' && character <= u'\u109F') ||
           (character >= u'\u1780' && character <= u'\u17FF') ||
           (character >= u'\u2E80' && character <= u'\u9FFF') ||
           (character >= u'\uAC00' && character <= u'\uD7A3') ||
           (character >= u'\uFF00' && character <= u'\uFFEF');
}

/// Whether this is an Arabic comma, a “quotation mark” or the like.
bool is_mark_beyond_ascii(QChar character) { return character.unicode() >= 0x80 && character.isPunct(); }

/// Whether this is such a mark that also stands within words, and thus in addresses.
bool is_part_of_words(QChar character) {
    return character.category() == QChar::Punctuation_Dash || QStringView(u"’·׳״་").contains(character);
}

/// A link may follow a space, a bracket, a quotation mark or an emoji.
bool may_stand_before(QChar character) {
    constexpr QChar emoji_ending = u'\uFE0F';
    if (character.unicode() < 0x80)
        return character.isSpace() || QStringView(u"([{<\"'").contains(character);
    return needs_no_space(character) || character == emoji_ending ||
           (!character.isLetterOrNumber() && !character.isMark());
}

/// Whether this mark changes the text direction, which can make an address look like a different one.
bool turns_text(QChar character) {
    return QStringView(u"\u061C\u200E\u200F").contains(character) ||
           (character >= u'\u202A' && character <= u'\u202E') ||
           (character >= u'\u2066' && character <= u'\u2069');
}

/// Whether all letters after this mark run in one direction, whichever is theirs: also those of a link.
bool reverses_text(QChar character) { return character == u'\u202D' || character == u'\u202E'; }

bool ends_link(QChar character) {
    constexpr QChar invisible_space = u'\u200B';
    if (character.isSpace() || character == invisible_space || turns_text(character))
        return true;
    return !is_part_of_words(character) &&
           (is_mark_beyond_ascii(character) ||
            (needs_no_space(character) && !character.isLetterOrNumber() && !character.isMark()));
}

/// Returns the end of a link whose host name begins at `at`.
qsizetype end_of_link(QStringView text, qsizetype at) {
    for (bool in_name = true; at < text.size() && !ends_link(text[at]); ++at) {
        in_name = in_name && !QStringView(u"/?#").contains(text[at]);
        // A host name doesn't switch from Latin to Chinese letters, so this is where the sentence continues.
        const QChar before = text[at - 1];
        if (in_name && needs_no_space(text[at]) && before.unicode() < 0x80 && before.isLetterOrNumber())
            break;
    }
    return at;
}

/// Whether the last character closes a bracket that was opened within the address:
/// "https://a.example/wiki/Velmo_(bird)"
bool closes_own_bracket(QStringView candidate) {
    const auto bracket = QStringView(u")]}>").indexOf(candidate.back());
    return bracket >= 0 &&
           candidate.count(QStringView(u"([{<")[bracket]) >= candidate.count(candidate.back());
}

/// Removes trailing punctuation and closing brackets, which aren't part of the address.
QStringView without_closing_marks(QStringView candidate) {
    while (
        !candidate.isEmpty() && !closes_own_bracket(candidate) &&
        (is_mark_beyond_ascii(candidate.back()) || QStringView(u".,;:!?)]}>'\"").contains(candidate.back())))
        candidate.chop(1);
    return candidate;
}

} // namespace

std::vector<TextPart> find_links(QStringView text) {
    std::vector<TextPart> links;
    text = text.first(std::ranges::find_if(text, reverses_text) - text.begin());
    for (qsizetype start = 0; start < text.size(); ++start) {
        const QStringView rest = text.sliced(start);
        const auto* begin =
            std::ranges::find_if(beginnings, [&](auto word) { return rest.startsWith(word); });
        if (begin == beginnings.end() || (start > 0 && !may_stand_before(text[start - 1])))
            continue;
        const QStringView link = without_closing_marks(rest.first(end_of_link(rest, begin->size())));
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
        // Take the longest match, so that a full name wins over a first name.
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
    // Count from the previous match, since a text may have thousands of them.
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
