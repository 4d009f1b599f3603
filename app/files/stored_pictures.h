#pragma once
#include "core/bytes.h"
#include "messenger/operation.h"

#include <QCache>
#include <QImage>
#include <QObject>
#include <QPointer>
#include <QSet>

#include <deque>
#include <functional>
#include <memory>
#include <vector>

namespace velmo {

/// A picture as read for a view.
struct FilePicture {
    QImage still{};                        ///< null if there is no picture that can be shown
    std::shared_ptr<const Bytes> moving{}; ///< the whole file, if the picture is animated
    QSize size{};                          ///< the full size
};

/// Pictures from the account's encrypted store for the views that show them. They are read on other threads,
/// a few at a time, and no larger than displayed. Recent ones are cached until the account closes.
class StoredPictures : public QObject {
    Q_OBJECT

public:
    using Take = std::function<void(const FilePicture&)>;

    /// The viewer no longer shows it, so others take precedence.
    void forget(const QObject* viewer);

protected:
    struct Source {
        QString name;
        QString state; ///< a picture that can't be read in one state may be readable in another
        std::function<Operation<Bytes>()> read;
        bool stands_still = false; ///< only the first frame of an animated picture is needed
    };

    /// How many pictures are read at once, and how many bytes are cached.
    StoredPictures(std::size_t at_once, qsizetype kept) : m_at_once(at_once), m_known(kept) {}

    /// Calls back with the picture, scaled down to `most` pixels: immediately if it is cached, otherwise when
    /// it has been read, provided that the viewer still exists and wants no other picture.
    void show(QObject* viewer, Source source, QSize most, Take take);

private:
    struct Wish {
        QPointer<QObject> viewer;
        Source source;
        QString key; ///< identifies the picture and the size
        QSize most;
        Take take;
    };
    bool answer(const Wish& wish);
    void read_next();
    void read(const std::shared_ptr<Wish>& wish, std::shared_ptr<const Bytes> content);
    void finish(const std::shared_ptr<Wish>& wish, const FilePicture& picture);

    std::size_t m_at_once;
    std::deque<Wish> m_wishes; ///< not including those being read
    std::vector<std::shared_ptr<Wish>> m_current;
    QCache<QString, FilePicture> m_known;
    QSet<QString> m_unreadable; ///< with their states
};

} // namespace velmo
