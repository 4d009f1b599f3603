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

/// A picture as it was read for a view.
struct FilePicture {
    QImage still{};                        ///< null when there is no picture that can be shown
    std::shared_ptr<const Bytes> moving{}; ///< all of it, when the picture moves
    QSize size{};                          ///< in full
};

/// Pictures out of the account's encrypted store, for the views that show them. They come on other threads, a
/// few at a time, and no larger than they are shown. The last ones stay here, and go when the account closes.
class StoredPictures : public QObject {
    Q_OBJECT

public:
    using Take = std::function<void(const FilePicture&)>;

    /// The viewer doesn't show it any more: others come first.
    void forget(const QObject* viewer);

protected:
    struct Source {
        QString name;
        QString state; ///< one that can't be read may be readable in another one
        std::function<Operation<Bytes>()> read;
        bool stands_still = false; ///< only the first frame is wanted of one that moves
    };

    /// How many are read at once, and how many bytes of them stay.
    StoredPictures(std::size_t at_once, qsizetype kept) : m_at_once(at_once), m_known(kept) {}

    /// Calls back with the picture: at once when it is known, else when it is read, while the viewer lives
    /// and wants no other one. It is no larger than `most`, in pixels.
    void show(QObject* viewer, Source source, QSize most, Take take);

private:
    struct Wish {
        QPointer<QObject> viewer;
        Source source;
        QString key; ///< the picture and the size
        QSize most;
        Take take;
    };
    bool answer(const Wish& wish);
    void read_next();
    void read(const std::shared_ptr<Wish>& wish, std::shared_ptr<const Bytes> content);
    void finish(const std::shared_ptr<Wish>& wish, const FilePicture& picture);

    std::size_t m_at_once;
    std::deque<Wish> m_wishes; ///< without those that are being read
    std::vector<std::shared_ptr<Wish>> m_current;
    QCache<QString, FilePicture> m_known;
    QSet<QString> m_unreadable; ///< with their states
};

} // namespace velmo
