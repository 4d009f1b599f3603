#include "app/content/text_format.h"

namespace velmo {

QTextBlockFormat paragraph_format(const QString& paragraph, int line_height) {
    const bool rightwards = !paragraph.isRightToLeft();
    QTextBlockFormat format;
    format.setLineHeight(line_height, QTextBlockFormat::FixedHeight);
    format.setLayoutDirection(rightwards ? Qt::LeftToRight : Qt::RightToLeft);
    format.setAlignment(Qt::AlignAbsolute | (rightwards ? Qt::AlignLeft : Qt::AlignRight));
    return format;
}

} // namespace velmo
