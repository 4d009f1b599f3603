/*
 * Starts imports, new sets and GIFs on the collection, and turns their reports into a status line
 * and a busy flag. Jobs that overlap share one status, so the latest report wins.
 */
#include "app/stickers/sticker_work.h"

namespace velmo {

int StickerWork::countSets(const QString& text) const {
    return static_cast<int>(views::sticker_set_names(text.toStdString()).size());
}

void StickerWork::importSets(const QString& text) {
    auto names = views::sticker_set_names(text.toStdString());
    if (!is_busy() && !names.empty())
        m_collection->import_sets(std::move(names), follow(true));
}

void StickerWork::makeSet(const QList<QUrl>& files) { m_collection->make_set(files, follow(true)); }

void StickerWork::addGifs(const QList<QUrl>& files) { m_collection->add_gifs(files, follow(false)); }

StickerCollection::Tell StickerWork::follow(bool is_set) {
    // Counts set jobs, since several can overlap; the final report of each takes its one off
    // again. GIFs change only the status.
    m_busy += is_set ? 1 : 0;
    Q_EMIT changed();
    // The collection can outlive this object and keep reporting, hence the guarded pointer.
    return [self = QPointer(this), is_set](const StickerCollection::Progress& progress) {
        if (!self)
            return;
        self->m_status = progress.text;
        self->m_failed = progress.is_error;
        self->m_busy -= is_set && progress.is_over ? 1 : 0;
        Q_EMIT self->changed();
    };
}

} // namespace velmo
