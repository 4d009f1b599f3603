#pragma once
#include "messenger/files.h"

#include <QCache>
#include <QImage>
#include <QObject>
#include <QPointer>
#include <QSet>
#include <QtQml/qqmlregistration.h>

#include <deque>
#include <functional>
#include <memory>

namespace velmo {

/// A picture as it was read for a view.
struct FilePicture {
    QImage still{};                        ///< null when the file holds no picture that can be shown
    std::shared_ptr<const Bytes> moving{}; ///< the whole file, when the picture moves
    QSize size{};                          ///< in full
};

/// The pictures in the account's files, for the views that show them. They come out of the encrypted store on
/// other threads, one at a time, and no larger than they are shown. The last ones stay here, and go when the
/// account closes.
class FilePictures : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has them")

public:
    using Take = std::function<void(const FilePicture&)>;

    explicit FilePictures(const Messenger& messenger) : m_messenger(&messenger) {}

    /// Calls back with the picture of a file that is here: at once when it is known, else when it is read,
    /// while the viewer lives and wants no other one. It is no larger than `most`, in pixels.
    void show(QObject* viewer, const FileView& file, QSize most, Take take);
    /// The viewer doesn't show it any more: others come first.
    void forget(const QObject* viewer);

private:
    struct Wish {
        QPointer<QObject> viewer;
        std::string file;
        QString key;   ///< the file and the size
        QString state; ///< the file and its state
        QSize most;
        Take take;
    };
    bool answer(const Wish& wish);
    void read_next();
    void read(std::shared_ptr<const Bytes> content, QSize most);
    void finish(const FilePicture& picture);

    const Messenger* m_messenger;
    std::deque<Wish> m_wishes; ///< without the one that is being read
    std::optional<Wish> m_current;
    QCache<QString, FilePicture> m_known{48 << 20};
    QSet<QString> m_unreadable; ///< the files with their states: in another one, they may be complete
};

} // namespace velmo
