#include "app/chat/message_document.h"

#include "app/chat/links.h"
#include "app/ui/theme.h"

#include <QTextCursor>
#include <QTextDocument>

namespace velmo {
namespace {

/// Lines with emoji are no higher than the others.
QTextBlockFormat line_format() {
    QTextBlockFormat format;
    format.setLineHeight(17, QTextBlockFormat::FixedHeight);
    return format;
}

QTextCharFormat link_format(const QString& link) {
    QTextCharFormat format;
    format.setAnchor(true);
    format.setAnchorHref(link);
    format.setForeground(theme().accent());
    format.setFontUnderline(true);
    return format;
}

void set_format(QTextCursor& cursor, LinkRange range, const QTextCharFormat& format) {
    cursor.setPosition(static_cast<int>(range.start));
    cursor.setPosition(static_cast<int>(range.start + range.length), QTextCursor::KeepAnchor);
    cursor.mergeCharFormat(format);
}

} // namespace

MessageDocument::MessageDocument() {
    connect(this, &MessageDocument::changed, this, &MessageDocument::write);
    connect(&theme(), &Theme::changed, this, &MessageDocument::write);
}

void MessageDocument::write() {
    if (!m_document)
        return;
    QTextDocument& document = *m_document->textDocument();
    document.setUndoRedoEnabled(false);
    QTextCursor cursor(&document);
    cursor.beginEditBlock();
    cursor.select(QTextCursor::Document);
    cursor.insertText(m_text, {});
    cursor.select(QTextCursor::Document);
    cursor.setBlockFormat(line_format());
    for (const LinkRange& range : find_links(m_text))
        set_format(cursor, range, link_format(m_text.sliced(range.start, range.length)));
    cursor.endEditBlock();
}

} // namespace velmo
