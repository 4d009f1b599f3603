#pragma once
#include <QTextBlockFormat>

/// The formatting of texts written by people, whether displayed or being edited.
namespace velmo {

/// Lines with emoji have the same height as others, and each paragraph has its own text direction.
QTextBlockFormat paragraph_format(const QString& paragraph, int line_height);

} // namespace velmo
