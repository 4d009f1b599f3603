#pragma once
#include <QTextBlockFormat>

/// How texts of people are set, whether they are read or being written.
namespace velmo {

/// Lines with emoji are no higher than the others, and each paragraph runs in its own direction.
QTextBlockFormat paragraph_format(const QString& paragraph, int line_height);

} // namespace velmo
