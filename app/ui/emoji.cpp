#include "app/ui/emoji.h"

#include "app/ui/emoji_font.h"

#include <QTextBoundaryFinder>
#include <unicode/uchar.h>

#include <algorithm>

namespace velmo {
namespace {

/// Most texts contain no such character, and needn't be split into clusters.
bool may_belong_to_emoji(QChar character) { return character >= u'\u203C'; }

char32_t first_character(QStringView cluster) {
    return cluster.size() > 1 && cluster[0].isHighSurrogate() ? QChar::surrogateToUcs4(cluster[0], cluster[1])
                                                              : cluster[0].unicode();
}

/// Whether a cluster is an emoji, either by itself or because of a character that follows: the emoji
/// variation selector, a joiner or the frame of a key.
bool is_emoji(QStringView cluster) {
    const auto first = static_cast<UChar32>(first_character(cluster));
    const auto makes_emoji = [](QChar character) {
        return character == u'\uFE0F' || character == u'\u200D' || character == u'\u20E3';
    };
    return u_hasBinaryProperty(first, UCHAR_EMOJI_PRESENTATION) ||
           (u_hasBinaryProperty(first, UCHAR_EMOJI) && std::ranges::any_of(cluster, makes_emoji));
}

const QTextCharFormat& emoji_format() {
    static const QTextCharFormat format = [] {
        QTextCharFormat made;
        made.setFontFamilies({"Noto Color Emoji"});
        made.setFontStyleStrategy(QFont::NoFontMerging);
        return made;
    }();
    return format;
}

} // namespace

QList<QTextLayout::FormatRange> emoji_formats(const QString& text, const QFont& font) {
    QList<QTextLayout::FormatRange> formats;
    if (std::ranges::none_of(text, may_belong_to_emoji))
        return formats;
    QTextBoundaryFinder clusters(QTextBoundaryFinder::Grapheme, text);
    for (int start = 0, end = 0; start < text.size(); start = end) {
        end = static_cast<int>(clusters.toNextBoundary());
        if (!is_emoji(QStringView(text).sliced(start, end - start)))
            continue;
        if (!formats.isEmpty() && formats.last().start + formats.last().length == start)
            formats.last().length += end - start;
        else
            formats.append({start, end - start, emoji_format()});
    }
    if (!formats.isEmpty())
        remember_sizes(emoji_format().font().resolve(font));
    return formats;
}

} // namespace velmo
