#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QString>
#include <QVariant>

#include <memory>

namespace velmo {

/// Somebody who has got a message.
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

/// Those who are equally far with a message.
struct ChatReaderGroup {
    Q_GADGET
    /// Such as "Read".
    Q_PROPERTY(QString label MEMBER label)
    /// Such as "Ben, Cleo".
    Q_PROPERTY(QString names MEMBER names)

public:
    QString label;
    QString names;
};

/// Who in a group has read one of the user's messages, who has got it, and who hasn't: `item.readers` in QML.
struct ChatReaders {
    Q_GADGET
    /// The first of those who have got it, each a ChatReader; who has read it comes first.
    Q_PROPERTY(QVariantList faces READ faces)
    /// How many more have got it.
    Q_PROPERTY(int more READ more)
    /// Everybody, each a ChatReaderGroup.
    Q_PROPERTY(QVariantList groups READ groups)

public:
    std::shared_ptr<const MessageEntry> message; ///< one with receipts

    const MessageReceipts& receipts() const { return *message->receipts; }
    QVariantList faces() const;
    int more() const;
    QVariantList groups() const;
};

} // namespace velmo
