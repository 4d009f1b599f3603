#include "app/chat/message_document.h"

#include "app/chat/text_format.h"
#include "app/ui/theme.h"

#include <QAbstractTextDocumentLayout>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include <algorithm>

namespace velmo {
namespace {

constexpr int line_height = 17;

QTextCharFormat link_format(const QString& link) {
    QTextCharFormat format;
    format.setAnchor(true);
    format.setAnchorHref(link);
    format.setForeground(theme().accent());
    return format;
}

/// What a search has found.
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

void MessageDocument::write() {
    if (!m_document)
        return;
    // The document makes one line break of such a pair, and the places after it would be wrong.
    const QString text = QString(m_text).replace("\r\n", "\n");
    m_links = find_links(text);
    QTextDocument& document = *m_document->textDocument();
    document.setUndoRedoEnabled(false);
    connect(document.documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
            &MessageDocument::underline_links, Qt::UniqueConnection);

    QTextCursor cursor(&document);
    const auto set_format = [&](TextPart part, const QTextCharFormat& format) {
        cursor.setPosition(static_cast<int>(part.start));
        cursor.setPosition(static_cast<int>(part.start + part.length), QTextCursor::KeepAnchor);
        cursor.mergeCharFormat(format);
    };
    cursor.beginEditBlock();
    cursor.select(QTextCursor::Document);
    cursor.insertText(text, {});
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        QTextCursor(block).setBlockFormat(paragraph_format(block.text(), line_height));
    for (const TextPart& emoji : find_marked_emoji(text))
        set_format(emoji, emoji_format());
    for (const TextPart& link : m_links)
        set_format(link, link_format(text.sliced(link.start, link.length)));
    for (const TextPart& match : find_matches(text, m_query))
        set_format(match, match_format());
    cursor.endEditBlock();
    underline_links();
}

void MessageDocument::underline_links() {
    if (m_links.empty() && m_underlines.isEmpty())
        return;
    m_underlines.clear();
    std::ranges::for_each(m_links, [this](const TextPart& link) { underline(link); });
    Q_EMIT underlinesChanged();
}

/// A link may go on in the next line.
void MessageDocument::underline(const TextPart& link) {
    const QTextBlock block = m_document->textDocument()->findBlock(static_cast<int>(link.start));
    const QTextLayout& layout = *block.layout();
    const int start = static_cast<int>(link.start) - block.position();
    const int end = start + static_cast<int>(link.length);
    for (int number = 0; number < layout.lineCount(); ++number) {
        const QTextLine line = layout.lineAt(number);
        const int from = std::max(start, line.textStart());
        const int to = std::min(end, line.textStart() + line.textLength());
        if (from >= to)
            continue;
        const qreal begin = line.cursorToX(from);
        const qreal finish = line.cursorToX(to - 1, QTextLine::Trailing);
        const QPointF place(std::min(begin, finish), line.y() + line.height() - 3);
        m_underlines.append({layout.position() + place, QSizeF(std::abs(finish - begin), 1)});
    }
}

} // namespace velmo
