#include "app/content/writing_style.h"

#include "app/content/text_format.h"
#include "app/ui/emoji.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include <utility>
#include <vector>

namespace velmo {

WritingStyle::WritingStyle() : QSyntaxHighlighter(static_cast<QObject*>(nullptr)) {
    connect(this, &WritingStyle::changed, this, &WritingStyle::follow);
}

void WritingStyle::follow() {
    if (!m_text || m_line_height == 0)
        return;
    setDocument(m_text->textDocument());
    connect(document(), &QTextDocument::contentsChange, this, &WritingStyle::add_change,
            Qt::UniqueConnection);
    connect(document(), &QTextDocument::contentsChanged, this, &WritingStyle::set_paragraphs,
            Qt::UniqueConnection);
    add_change(0, 0, document()->characterCount());
    set_paragraphs();
}

void WritingStyle::highlightBlock(const QString& paragraph) {
    for (const auto& emoji : emoji_formats(paragraph, document()->defaultFont()))
        setFormat(emoji.start, emoji.length, emoji.format);
}

/// Joins the formatting to the edit that caused it, so that both are undone together. Text that has just been
/// set has nothing to undo.
void WritingStyle::set_paragraphs() {
    const auto changed = m_change.pop(*document());
    if (!changed)
        return;
    std::vector<std::pair<QTextBlock, QTextBlockFormat>> changes;
    for (QTextBlock block = document()->findBlock(changed->first);
         block.isValid() && block.position() <= changed->second; block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        format.merge(paragraph_format(block.text(), m_line_height));
        if (format != block.blockFormat())
            changes.emplace_back(block, format);
    }
    if (changes.empty())
        return;

    const bool is_new =
        document()->isUndoRedoEnabled() && !document()->isUndoAvailable() && !document()->isRedoAvailable();
    if (is_new)
        document()->setUndoRedoEnabled(false);
    QTextCursor step(document());
    step.joinPreviousEditBlock();
    for (const auto& [block, format] : changes)
        QTextCursor(block).setBlockFormat(format);
    step.endEditBlock();
    if (is_new)
        document()->setUndoRedoEnabled(true);
}

} // namespace velmo
