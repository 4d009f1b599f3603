#pragma once
#include "app/files/stored_pictures.h"
#include "app/stickers/sticker_tiles.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

class Messenger;

/// Loads the pictures of the user's stickers and GIFs for grids.
class StickerPictures : public StoredPictures {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the collection has them")

public:
    explicit StickerPictures(const Messenger& messenger);

    /// Loads only the first frame unless `moving` is set. See StoredPictures::show().
    void show(QObject* viewer, const StickerTile& tile, bool moving, QSize most, Take take);

private:
    const Messenger* m_messenger;
};

} // namespace velmo
