#include "app/files/stored_pictures.h"

#include "app/model/window_thread.h"
#include "platform/desktop/new_pictures.h"
#include "platform/desktop/pictures.h"

#include <algorithm>

namespace velmo {
namespace {

/// Returns the animation of a picture in a form that can be played. Animated PNGs can't be, so they become
/// GIFs. Large or long ones stay still, since converting them would delay other pictures and the end of the
/// program.
std::shared_ptr<const Bytes> movement_of(const std::shared_ptr<const Bytes>& file, QSize size, QSize most) {
    constexpr int longest_side = 1024;
    constexpr std::int64_t most_pixels = 100'000'000;
    if (pictures::moves(*file))
        return file;
    if (pictures::format_of(*file) != pictures::Format::Png ||
        std::max(size.width(), size.height()) > longest_side)
        return {};
    auto gif =
        pictures::as_gif(*file, std::min(longest_side, std::max(most.width(), most.height())), most_pixels);
    return gif.empty() ? nullptr : std::make_shared<const Bytes>(std::move(gif));
}

FilePicture read_picture(const std::shared_ptr<const Bytes>& file, QSize most, bool stands_still) {
    FilePicture picture{.still = pictures::read(*file, most)};
    if (picture.still.isNull())
        return {};
    picture.size = pictures::size_of(*file).value_or(picture.still.size());
    if (!stands_still)
        picture.moving = movement_of(file, picture.size, most);
    return picture;
}

} // namespace

void StoredPictures::show(QObject* viewer, Source source, QSize most, Take take) {
    forget(viewer);
    Wish wish{
        .viewer = viewer, .source = std::move(source), .key = {}, .most = most, .take = std::move(take)};
    wish.key = QStringLiteral("%1 %2 %3 %4")
                   .arg(wish.source.name)
                   .arg(most.width())
                   .arg(most.height())
                   .arg(wish.source.stands_still ? "still" : "");
    if (answer(wish))
        return;
    m_wishes.push_back(std::move(wish));
    read_next();
}

void StoredPictures::forget(const QObject* viewer) {
    std::erase_if(m_wishes, [viewer](const Wish& wish) { return !wish.viewer || wish.viewer == viewer; });
    for (const auto& wish : m_current)
        if (wish->viewer == viewer)
            wish->viewer.clear();
}

/// Returns false if the picture must be read first.
bool StoredPictures::answer(const Wish& wish) {
    const FilePicture* known = m_known.object(wish.key);
    if (!known && !m_unreadable.contains(wish.source.name + ' ' + wish.source.state))
        return false;
    // A copy, since `take` may ask for the next picture right away.
    const FilePicture picture = known ? *known : FilePicture();
    if (wish.viewer)
        wish.take(picture);
    return true;
}

void StoredPictures::read_next() {
    while (m_current.size() < m_at_once && !m_wishes.empty()) {
        const auto next = std::make_shared<Wish>(std::move(m_wishes.front()));
        m_wishes.pop_front();
        if (!next->viewer || answer(*next))
            continue;
        m_current.push_back(next);
        when_done(next->source.read(), this, [this, next](Result<Bytes> content) {
            read(next, std::make_shared<const Bytes>(std::move(content).value_or(Bytes())));
        });
    }
}

/// Runs on the program's own threads, so that closing the account doesn't wait for it.
void StoredPictures::read(const std::shared_ptr<Wish>& wish, std::shared_ptr<const Bytes> content) {
    in_background(
        this,
        [content = std::move(content), most = wish->most, still = wish->source.stands_still] {
            return read_picture(content, most, still);
        },
        [this, wish](const FilePicture& picture) { finish(wish, picture); });
}

void StoredPictures::finish(const std::shared_ptr<Wish>& wish, const FilePicture& picture) {
    std::erase(m_current, wish);
    if (picture.still.isNull())
        m_unreadable += wish->source.name + ' ' + wish->source.state;
    else
        m_known.insert(wish->key, new FilePicture(picture),
                       picture.still.sizeInBytes() + (picture.moving ? std::ssize(*picture.moving) : 0));
    if (wish->viewer)
        wish->take(picture);
    read_next();
}

} // namespace velmo
