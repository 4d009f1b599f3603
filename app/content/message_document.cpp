/*
 * Writes a message into the document of a TextEdit and works out where its links appear. Any
 * changed property, or a new theme, leads to write(), which replaces the whole text and applies
 * the formats again. Links are kept twice: m_links holds their positions in the text, and
 * m_shown_links their areas on screen, which place_links() derives anew whenever the layout
 * changes size. All positions refer to text_of_document(), not to m_text.
 */
#include "app/content/message_document.h"

#include "app/content/text_format.h"
#include "app/ui/emoji.h"
#include "app/ui/theme.h"

#include <QAbstractTextDocumentLayout>
#include <QFontMetricsF>
#include <QGlyphRun>
#include <QQmlContext>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include <algorithm>
#include <utility>

namespace velmo {
namespace {

// Used for the paragraphs and for the height of link areas, which must agree.
constexpr int line_height = 17;

QTextCharFormat link_format() {
    QTextCharFormat format;
    // The colour is copied into the format, so a change of theme requires writing the text again.
    format.setForeground(theme().accent());
    return format;
}

QTextCharFormat mention_format() {
    QTextCharFormat format = link_format();
    format.setFontWeight(QFont::DemiBold);
    return format;
}

/// The format of search matches.
QTextCharFormat match_format() {
    QTextCharFormat format;
    format.setForeground(Qt::black);
    format.setBackground(QColor::fromHslF(0.14F, 1, 0.5F, 0.55F));
    return format;
}

} // namespace

MessageDocument::MessageDocument() {
    connect(this, &MessageDocument::changed, this, &MessageDocument::write);
    connect(&theme(), &Theme::changed, this, &MessageDocument::write);
}

void MessageDocument::componentComplete() {
    m_complete = true;
    // The TextEdit sets the same address later. Changing it would lay out the text once more.
    m_document->textDocument()->setBaseUrl(qmlContext(this)->baseUrl());
    write();
}

void MessageDocument::write() {
    // Each property that is set during creation emits changed, possibly before there is a
    // document.
    if (!m_complete)
        return;
    const QString text = text_of_document();
    // Must be up to date before the text is edited, since the layout may call place_links() as
    // soon as the edit ends.
    m_links = find_links(text);
    QTextDocument& document = *m_document->textDocument();
    document.setUndoRedoEnabled(false);
    // write() runs many times; a unique connection keeps place_links() from being called once for
    // each of them.
    connect(document.documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &MessageDocument::place_links, Qt::UniqueConnection);

    QTextCursor cursor(&document);
    const auto set_format = [&](TextPart part, const QTextCharFormat& format) {
        cursor.setPosition(static_cast<int>(part.start));
        cursor.setPosition(static_cast<int>(part.start + part.length), QTextCursor::KeepAnchor);
        cursor.mergeCharFormat(format);
    };
    // Groups the changes, so that the document is laid out once at the end and not after each
    // format.
    cursor.beginEditBlock();
    cursor.select(QTextCursor::Document);
    // The empty format removes the highlights of the previous text and query.
    cursor.insertText(text, {});
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        QTextCursor(block).setBlockFormat(paragraph_format(block.text(), line_height));
    // Later formats override earlier ones where they set the same property. Matches come last, so
    // a match inside a mention turns black on yellow but stays semi-bold.
    for (const auto& emoji : emoji_formats(text, document.defaultFont()))
        set_format({emoji.start, emoji.length}, emoji.format);
    for (const TextPart& link : m_links)
        set_format(link, link_format());
    for (const TextPart& mention : find_mentions(text, m_mentions, m_links))
        set_format(mention, mention_format());
    for (const TextPart& match : find_matches(text, m_query))
        set_format(match, match_format());
    cursor.endEditBlock();
    // The signal of the layout isn't enough: links can change while the document keeps its size.
    place_links();
}

/// The document turns CR LF into a single line break, which would shift all later positions.
QString MessageDocument::text_of_document() const { return QString(m_text).replace("\r\n", "\n"); }

// Takes positions in the document. An empty or reversed range gives an empty string.
QString MessageDocument::written(int start, int end) const {
    return start < end ? text_of_document().mid(start, end - start) : QString();
}

QVariantList MessageDocument::links() const {
    QVariantList links;
    for (const ShownLink& link : m_shown_links)
        links.append(QVariant::fromValue(link));
    return links;
}

void MessageDocument::place_links() {
    auto before = std::exchange(m_shown_links, {});
    std::ranges::for_each(m_links, [this](const TextPart& link) { place_link(link); });
    // Many layouts leave the links where they were; QML then needn't rebuild its list.
    if (m_shown_links != before)
        Q_EMIT linksChanged();
}

/// Adds one area for each line that the link covers.
void MessageDocument::place_link(const TextPart& link) {
    const QTextBlock block = m_document->textDocument()->findBlock(static_cast<int>(link.start));
    const QTextLayout& layout = *block.layout();
    const qreal usual_ascent = QFontMetricsF(m_document->textDocument()->defaultFont()).ascent();
    // Positions are now relative to the paragraph, so the link must lie within a single one. With
    // a block at 10, a link at 14 of length 20 covers 4 to 24. If the lines break at 15, it gets
    // two areas, 4 to 15 and 15 to 24.
    const int start = static_cast<int>(link.start) - block.position();
    const int end = start + static_cast<int>(link.length);
    for (int number = 0; number < layout.lineCount(); ++number) {
        const QTextLine line = layout.lineAt(number);
        const int from = std::max(start, line.textStart());
        const int to = std::min(end, line.textStart() + line.textLength());
        if (from >= to)
            continue;
        // In text with mixed directions, the ends of the link may lie inside its area.
        qreal left = layout.boundingRect().right(), right = 0;
        for (const QGlyphRun& run : line.glyphRuns(from, to - from)) {
            left = std::min(left, run.boundingRect().left());
            right = std::max(right, run.boundingRect().right());
        }
        // A line with letters from a taller font, such as Urdu ones, begins further above its letters.
        const qreal top = line.y() + line.ascent() - usual_ascent;
        // Without any glyphs, right stays 0 and left at the far edge; the width is then 0 instead
        // of negative.
        const QRectF place(left, top, std::max(0.0, right - left), line_height);
        // Each area carries the complete address, even if its line shows only a part. The layout's
        // position turns coordinates of the paragraph into those of the document.
        m_shown_links.push_back({.address = block.text().sliced(start, end - start),
                                 .place = place.translated(layout.position())});
    }
}

} // namespace velmo
