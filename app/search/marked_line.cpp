/*
 * Draws one line of text, shortened to the item's width, with the matches of a query in their own
 * colour and weight.
 */
#include "app/search/marked_line.h"

#include "app/search/matching.h"
#include "app/ui/emoji.h"
#include "app/ui/theme.h"

#include <QFontMetrics>
#include <QPainter>
#include <QTextLayout>

#include <cmath>

namespace velmo {
namespace {

QFont line_font() { return theme().font(Theme::Small); }

/// Finds the parts of the text that match the query, and gives them the format.
QList<QTextLayout::FormatRange> marks_in(const QString& text, const QString& query,
                                         const QTextCharFormat& format) {
    const std::string bytes = text.toStdString();
    // Matches come as byte positions in UTF-8, but Qt counts UTF-16 units. In "für x" the x is at
    // byte 5, and the five bytes before it decode to 4 units, so its mark starts at 4.
    const auto place_of = [&](std::size_t byte) {
        return static_cast<int>(QString::fromUtf8(bytes.data(), static_cast<qsizetype>(byte)).size());
    };
    QList<QTextLayout::FormatRange> marks;
    for (const auto& [start, end] : search::match_ranges(bytes, query.toStdString()))
        marks.append({place_of(start), place_of(end) - place_of(start), format});
    return marks;
}

} // namespace

MarkedLine::MarkedLine(QQuickItem* parent) : Drawing(0, parent) {
    // Rounded up so that a fractional height doesn't cut the line off.
    setImplicitHeight(std::ceil(QFontMetricsF(line_font()).height()));
}

QImage MarkedLine::picture(QSize pixels, qreal pixel_ratio) const {
    QTextCharFormat mark;
    mark.setForeground(m_mark_colour);
    mark.setFontWeight(QFont::DemiBold);

    // Shortened before matching, because the marks must refer to the text that is drawn. Matches
    // in the part cut off get none.
    const QString text = QFontMetricsF(line_font()).elidedText(m_text, Qt::ElideRight, width());
    QTextLayout layout(text, line_font());
    layout.setFormats(emoji_formats(text, line_font()) + marks_in(text, m_query, mark));
    layout.beginLayout();
    layout.createLine().setLineWidth(width());
    layout.endLayout();

    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setPen(m_colour);
    layout.draw(&painter, {});
    return picture;
}

} // namespace velmo
