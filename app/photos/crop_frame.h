#pragma once
#include "app/photos/photo_cropper.h"

#include <QQuickItem>

namespace velmo {

/// Shows the picture in the frame of a PhotoCropper.
class CropFrame : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(PhotoCropper* cropper MEMBER m_cropper NOTIFY changed REQUIRED)

public:
    explicit CropFrame(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

protected:
    void componentComplete() override;
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;

private:
    PhotoCropper* m_cropper = nullptr;
    qint64 m_drawn = 0; ///< identifies the picture in the node
};

} // namespace velmo
