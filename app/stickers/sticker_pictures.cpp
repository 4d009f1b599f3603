/*
 * Turns a tile into a request to StoredPictures: a name made of set and sha, and a function that
 * reads the picture from the messenger.
 */
#include "app/stickers/sticker_pictures.h"

namespace velmo {

/// The cache holds about 350 stickers or 40 GIFs.
StickerPictures::StickerPictures(const Messenger& messenger)
    : StoredPictures(4, 4 << 20), m_messenger(&messenger) {}

// The read function holds its own copies of the ids, so it doesn't depend on `tile` after this
// call. It does use the messenger, which must outlive it.
void StickerPictures::show(QObject* viewer, const StickerTile& tile, bool moving, QSize most, Take take) {
    StoredPictures::show(
        viewer,
        {.name = tile.set + ' ' + tile.sha,
         .state = {},
         .read =
             [messenger = m_messenger, set = tile.set.toStdString(), sha = tile.sha.toStdString()] {
                 return set.empty() ? views::gif_picture(*messenger, sha)
                                    : views::sticker_picture(*messenger, set, sha);
             },
         .stands_still = !moving},
        most, std::move(take));
}

} // namespace velmo
