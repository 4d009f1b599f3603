#include "app/settings/notices.h"

#include <QFile>

namespace velmo {

QStringList Notices::paragraphs() {
    QFile notices(":/notices.txt");
    if (!notices.open(QFile::ReadOnly))
        return {};
    return QString::fromUtf8(notices.readAll()).split("\n\n", Qt::SkipEmptyParts);
}

} // namespace velmo
