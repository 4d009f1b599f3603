#pragma once
#include "app/files/stored_pictures.h"
#include "messenger/files.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The pictures in the files of messages.
class FilePictures : public StoredPictures {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has them")

public:
    explicit FilePictures(const Messenger& messenger);

    /// For a complete file. See StoredPictures::show().
    void show(QObject* viewer, const FileView& file, QSize most, Take take);

private:
    const Messenger* m_messenger;
};

} // namespace velmo
