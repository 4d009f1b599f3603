#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QString>
#include <QVariant>

#include <memory>

namespace velmo {

/// Somebody who has received a message.
struct ChatReader {
    Q_GADGET
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(bool hasRead MEMBER has_read)

public:
    QString account;
    QString name;
    bool has_read;
};

/// People for whom a message has the same state.
struct ChatReaderGroup {
    Q_GADGET
    /// For example "Read".
    Q_PROPERTY(QString label MEMBER label)
    /// For example "Ben, Cleo".
    Q_PROPERTY(QString names MEMBER names)

public:
    QString label;
    QString names;
};

/// Who in a group has read one of the user's messages, who has received it, and who hasn't: `item.readers` in
/// QML.
struct ChatReaders {
    Q_GADGET
    /// The first people who have received it, as ChatReader; those who have read it come first.
    Q_PROPERTY(QVariantList faces READ faces)
    /// How many others have received it.
    Q_PROPERTY(int more READ more)
    /// Everybody, as ChatReaderGroup.
    Q_PROPERTY(QVariantList groups READ groups)

public:
    std::shared_ptr<const MessageEntry> message; ///< a message with receipts

    const MessageReceipts& receipts() const { return *message->receipts; }
    QVariantList faces() const;
    int more() const;
    QVariantList groups() const;
};

} // namespace velmo
