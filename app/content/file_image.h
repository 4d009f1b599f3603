#pragma once
#include "app/content/chat_file.h"
#include "app/files/file_pictures.h"
#include "app/files/stored_image.h"

#include <QVariant>

namespace velmo {

/// The picture in a file. Shows the small one from the message until the file itself has been read.
class FileImage : public StoredImage {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(FilePictures* pictures MEMBER m_pictures REQUIRED)
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY fileChanged REQUIRED)

public:
    explicit FileImage(QQuickItem* parent = nullptr) : StoredImage(parent) {}

    QVariant file() const { return QVariant::fromValue(m_file); }
    void set_file(const QVariant& file);

Q_SIGNALS:
    void fileChanged();

private:
    StoredPictures* source() const override;
    QSize full_size() const override { return m_file.picture_size().value_or(QSize()); }
    void ask(QSize wanted, StoredPictures::Take take) override;

    FilePictures* m_pictures = nullptr;
    ChatFile m_file;
};

} // namespace velmo
