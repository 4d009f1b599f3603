#pragma once
#include "app/content/chat_file.h"
#include "app/files/file_pictures.h"
#include "app/files/moving_picture.h"
#include "app/ui/picture.h"

#include <QVariant>

#include <memory>

namespace velmo {

/// The picture that a file holds: the small one that came with the message until the file's own is read.
/// Pictures that move do so while somebody can see them.
class FileImage : public Picture {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(FilePictures* pictures MEMBER m_pictures REQUIRED)
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY fileChanged REQUIRED)
    /// The file's own picture is shown.
    Q_PROPERTY(bool loaded MEMBER m_is_read NOTIFY changed)

public:
    explicit FileImage(QQuickItem* parent = nullptr);
    ~FileImage() override;

    QVariant file() const { return QVariant::fromValue(m_file); }
    void set_file(const QVariant& file);

Q_SIGNALS:
    void fileChanged();

private:
    void componentComplete() override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

    void load();
    void forget();
    QSize wanted_size() const;
    void show(const FilePicture& picture);
    void play_or_rest();

    FilePictures* m_pictures = nullptr;
    ChatFile m_file;
    QSize m_asked;          ///< empty: nothing is asked for
    bool m_is_read = false; ///< what is shown is the file's own picture
    std::unique_ptr<MovingPicture> m_movement;
    QMetaObject::Connection m_activity;
};

} // namespace velmo
