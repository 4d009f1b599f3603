#include "app/files/file_pictures.h"

#include "app/model/window_thread.h"
#include "platform/desktop/pictures.h"

#include <QThreadPool>

namespace velmo {
namespace {

/// Larger files are no pictures that somebody would look at in a chat.
constexpr std::int64_t largest_file = 64 << 20;

FilePicture read_picture(const std::shared_ptr<const Bytes>& file, QSize most) {
    FilePicture picture{.still = pictures::read(*file, most)};
    if (picture.still.isNull())
        return {};
    picture.size = pictures::size_of(*file).value_or(picture.still.size());
    if (pictures::moves(*file))
        picture.moving = file;
    return picture;
}

} // namespace

void FilePictures::show(QObject* viewer, const FileView& file, QSize most, Take take) {
    forget(viewer);
    const auto id = QString::fromStdString(file.id);
    Wish wish{.viewer = viewer,
              .file = file.id,
              .key = QStringLiteral("%1 %2 %3").arg(id).arg(most.width()).arg(most.height()),
              .state = id + ' ' + QString::fromUtf8(word_of(file.state)),
              .most = most,
              .take = std::move(take)};
    if (file.size > largest_file)
        m_unreadable += wish.state;
    if (answer(wish))
        return;
    m_wishes.push_back(std::move(wish));
    read_next();
}

void FilePictures::forget(const QObject* viewer) {
    std::erase_if(m_wishes, [viewer](const Wish& wish) { return !wish.viewer || wish.viewer == viewer; });
    if (m_current && m_current->viewer == viewer)
        m_current->viewer.clear();
}

/// False when it must be read first.
bool FilePictures::answer(const Wish& wish) {
    const FilePicture* known = m_known.object(wish.key);
    if (!known && !m_unreadable.contains(wish.state))
        return false;
    // A copy: whoever takes it may want the next one right away.
    const FilePicture picture = known ? *known : FilePicture();
    if (wish.viewer)
        wish.take(picture);
    return true;
}

void FilePictures::read_next() {
    while (!m_current && !m_wishes.empty()) {
        const Wish next = std::move(m_wishes.front());
        m_wishes.pop_front();
        if (!next.viewer || answer(next))
            continue;
        m_current = next;
        when_done(views::file_content(*m_messenger, next.file), this,
                  [this, most = next.most](Result<Bytes> content) {
                      read(std::make_shared<const Bytes>(std::move(content).value_or(Bytes())), most);
                  });
    }
}

/// The program's own threads do it: nobody waits for them when the account closes.
void FilePictures::read(std::shared_ptr<const Bytes> content, QSize most) {
    QThreadPool::globalInstance()->start([self = QPointer(this), content = std::move(content), most] {
        on_window_thread([self, picture = read_picture(content, most)] {
            if (self)
                self->finish(picture);
        });
    });
}

void FilePictures::finish(const FilePicture& picture) {
    const Wish wish = std::move(*m_current);
    m_current.reset();
    if (picture.still.isNull())
        m_unreadable += wish.state;
    else
        m_known.insert(wish.key, new FilePicture(picture),
                       picture.still.sizeInBytes() + (picture.moving ? std::ssize(*picture.moving) : 0));
    if (wish.viewer)
        wish.take(picture);
    read_next();
}

} // namespace velmo
