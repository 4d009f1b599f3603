#pragma once
#include "app/content/chat_file.h"
#include "app/groups/group.h"
#include "app/model/row_list.h"

#include <QTimer>

namespace velmo {

/// A file that was sent in a group, as shown by a CardRow.
struct GroupFileRow {
    Q_GADGET
    /// A ChatFile.
    Q_PROPERTY(QVariant file READ file)
    /// The sender, the time and the size.
    Q_PROPERTY(QString line READ line)
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(QString footnote MEMBER footnote)
    Q_PROPERTY(bool startsCard READ starts_card)
    Q_PROPERTY(bool endsCard READ ends_card)

public:
    std::shared_ptr<const MessageEntry> message; ///< the message with the file
    QString heading{};                           ///< above the first one
    QString footnote{};                          ///< below the last one

    QVariant file() const { return QVariant::fromValue(ChatFile{message}); }
    QString line() const;
    bool starts_card() const { return !heading.isEmpty(); }
    bool ends_card() const { return !footnote.isEmpty(); }

    const std::string& key() const { return message->id; }
    bool operator==(const GroupFileRow& other) const {
        return *message == *other.message && heading == other.heading && footnote == other.footnote;
    }
};

/// The newest files of a group, with the newest first, always up to date.
class GroupFiles : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Group* group READ group WRITE follow NOTIFY followed REQUIRED)
    /// Rows of GroupFileRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)

public:
    GroupFiles();

    Group* group() const { return m_group; }
    void follow(Group* group);
    QAbstractItemModel* rows() { return &m_rows; }

Q_SIGNALS:
    void followed();

private:
    void read();
    void read_soon();
    void refresh(std::string_view file);
    bool is_underway(std::string_view file) const;

    Group* m_group = nullptr;
    RowList<GroupFileRow> m_rows;
    QTimer m_pause;
};

} // namespace velmo
