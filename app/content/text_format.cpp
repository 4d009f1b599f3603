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

/// Qt overlooks the mark that makes an emoji, and takes the sign from the font for letters.
QTextCharFormat emoji_format() {
    QTextCharFormat format;
    format.setFontFamilies({"Noto Color Emoji"});
    return format;
}

} // namespace velmo
