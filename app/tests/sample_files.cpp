#include "app/tests/sample_files.h"

#include "app/files/file_texts.h"

#include <QBuffer>
#include <QImage>
#include <QPainter>

namespace velmo {

Bytes sample_photo(QSize size) {
    QImage picture(size, QImage::Format_RGB32);
    QPainter painter(&picture);
    QLinearGradient sky({}, QPointF(0, size.height()));
    sky.setColorAt(0, QColor(0x30, 0x70, 0xC0));
    sky.setColorAt(1, QColor(0xF0, 0xC0, 0x80));
    painter.fillRect(picture.rect(), sky);
    painter.setBrush(Qt::yellow);
    painter.drawEllipse(QPoint(size.width() / 2, size.height() / 2), size.width() / 8, size.width() / 8);
    painter.end();
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    picture.save(&out, "jpeg");
    return {out.data().begin(), out.data().end()};
}

FileRow sample_file(const std::string& message, const std::string& name, FileState state) {
    FileRow file{.id = "file-of-" + message,
                 .msg = message,
                 .name = name,
                 .mime = "application/octet-stream",
                 .size = 2'000'000,
                 .kind = FileKind::File,
                 .sha256 = "",
                 .state = state};
    if (is_named_as_picture(QString::fromStdString(name))) {
        file.kind = FileKind::Image;
        file.mime = "image/jpeg";
        file.thumb = sample_photo({96, 72});
    }
    return file;
}

} // namespace velmo
