#pragma once
#include <QTextBlockFormat>
#include <QTextCharFormat>

/// How texts of people are set, whether they are read or being written.
namespace velmo {

/// Lines with emoji are no higher than the others, and each paragraph runs in its own direction.
QTextBlockFormat paragraph_format(const QString& paragraph, int line_height);
/// For the parts that find_marked_emoji() gives.
QTextCharFormat emoji_format();

} // namespace velmo
