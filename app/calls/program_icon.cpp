#include "app/calls/program_icon.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QIcon>
#include <QProcess>
#include <QStandardPaths>

namespace velmo {
namespace {

constexpr int largest = 32;

/// Returns the value of a key if this line of a desktop entry sets it, or else an empty text.
QString value_of(const QByteArray& line, const char* key) {
    return line.startsWith(key) ? QString::fromUtf8(line.sliced(qstrlen(key))).trimmed() : QString();
}

/// Returns the icon of a desktop entry if the entry starts the program.
QString icon_of_entry(const QString& entry, const QString& program) {
    QFile file(entry);
    if (!file.open(QFile::ReadOnly))
        return {};
    QString icon;
    QString command;
    while (!file.atEnd() && (icon.isEmpty() || command.isEmpty())) {
        const QByteArray line = file.readLine();
        if (icon.isEmpty())
            icon = value_of(line, "Icon=");
        if (command.isEmpty())
            command = value_of(line, "Exec=");
    }
    const QString started = QProcess::splitCommand(command).value(0);
    return QFileInfo(started).fileName() == program ? icon : QString();
}

QString icon_of_program(const QString& path) {
    const QString program = QFileInfo(path).fileName();
    if (program.isEmpty())
        return {};
    for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation)) {
        QDirIterator entries(folder, {"*.desktop"}, QDir::Files);
        while (entries.hasNext()) {
            if (const QString icon = icon_of_entry(entries.next(), program); !icon.isEmpty())
                return icon;
        }
    }
    return {};
}

QImage picture_of(const QString& icon) {
    if (icon.isEmpty())
        return {};
    const QIcon found = icon.startsWith('/') ? QIcon(icon) : QIcon::fromTheme(icon);
    return found.pixmap(QSize(largest, largest)).toImage();
}

} // namespace

QImage program_icon(const QString& name, const QString& path) {
    // A program may name any file as its icon, so only names of the desktop's own icons are accepted.
    const QImage own = name.contains('/') ? QImage() : picture_of(name);
    return own.isNull() ? picture_of(icon_of_program(path)) : own;
}

} // namespace velmo
