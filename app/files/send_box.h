#pragma once
#include "app/files/pending_file.h"
#include "app/model/row_list.h"

#include <QImage>
#include <QtQml/qqmlregistration.h>

#include <algorithm>

namespace velmo {

/// A file in the send box.
struct PendingRow {
    Q_GADGET
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString size MEMBER size)
    Q_PROPERTY(QString icon MEMBER icon)
    /// A small picture; null until it has been read, and for files without one.
    Q_PROPERTY(QImage picture MEMBER picture)

public:
    int number; ///< identifies the file as long as it is in the box
    QString name;
    QString size;
    QString icon;
    QImage picture;

    int key() const { return number; }
    bool operator==(const PendingRow&) const = default;
};

/// Files that wait until the user has written a caption or changes their mind. SendBox.qml shows them.
class SendBox : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat opens it")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QAbstractItemModel* files READ files CONSTANT)
    /// Whether the only file is a picture, which is then shown large.
    Q_PROPERTY(bool showsPicture READ shows_picture NOTIFY changed)
    Q_PROPERTY(QImage picture READ picture NOTIFY changed)
    /// The whole picture, as large as it fits.
    Q_PROPERTY(QSizeF pictureSize READ picture_size NOTIFY changed)
    Q_PROPERTY(QString caption MEMBER m_caption NOTIFY captionChanged)
    /// Some of the files aren't pictures.
    Q_PROPERTY(bool holdsDocuments READ holds_documents NOTIFY changed)
    /// Some of the given files can't be sent.
    Q_PROPERTY(bool lacksFiles READ lacks_files NOTIFY changed)

public:
    /// The maximum size of a picture in logical pixels.
    static constexpr QSize picture_room{400, 280};

    explicit SendBox(const QString& caption) : m_caption(caption) {}

    QString title() const;
    QAbstractItemModel* files() { return &m_rows; }
    bool shows_picture() const { return m_files.size() == 1 && may_be_picture(m_files.front()); }
    QImage picture() const { return shows_picture() ? m_rows.rows().front().picture : QImage(); }
    QSizeF picture_size() const { return picture().size().scaled(picture_room, Qt::KeepAspectRatio); }
    const QString& caption() const { return m_caption; }
    bool holds_documents() const { return !std::ranges::all_of(m_files, may_be_picture); }
    bool lacks_files() const { return m_lacks_files; }

    void add(std::vector<PendingFile> files, bool some_are_missing);
    Q_INVOKABLE void remove(int row);
    Q_INVOKABLE void send();
    Q_INVOKABLE void cancel() { Q_EMIT cancelled(); }

Q_SIGNALS:
    void changed();
    void captionChanged();
    void sent(const std::vector<velmo::PendingFile>& files, const QString& caption);
    /// Also emitted when the last file was removed.
    void cancelled();

private:
    struct Entry {
        PendingFile file;
        int number;
        QImage picture{};
        QSize picture_room{};   ///< the size for which it was read; empty if it hasn't been
        bool is_picture = true; ///< as far as is known
    };

    static bool may_be_picture(const Entry& entry);
    void read_next_picture();
    void take_picture(int number, QSize room, const QImage& picture);
    void show();

    std::vector<Entry> m_files;
    RowList<PendingRow> m_rows;
    QString m_caption;
    bool m_lacks_files = false;
    int m_last_number = 0;
    bool m_reading = false;
};

} // namespace velmo
