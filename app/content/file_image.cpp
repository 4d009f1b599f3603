/*
 * Decides whether a changed file resets the displayed picture, and offers a source to load from
 * only while the file is here.
 */
#include "app/content/file_image.h"

namespace velmo {

void FileImage::set_file(const QVariant& file) {
    const auto before = std::exchange(m_file, file.value<ChatFile>());
    // Without a message on both sides the files count as different, and id() isn't called.
    if (!before.message || !m_file.message || before.id() != m_file.id())
        replace(m_file.message ? m_file.small_picture() : QImage());
    else if (!is_read())
        forget(); // the changed file may be readable
    Q_EMIT fileChanged();
    load();
}

StoredPictures* FileImage::source() const {
    return m_file.message && m_file.is_here() ? m_pictures : nullptr;
}

void FileImage::ask(QSize wanted, StoredPictures::Take take) {
    m_pictures->show(this, m_file.view(), wanted, std::move(take));
}

} // namespace velmo
