#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// What a message contains besides its text. MessageContent.qml has a component for each kind.
class Content : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("it only names the kinds")

public:
    enum Kind {
        Text, ///< nothing else
        Poll,
        File,
        Picture,
        Voice,
        Sticker,
        Unknown, ///< this version can't display it
    };
    Q_ENUM(Kind)

    static Kind of(const MessageEntry& message);
};

} // namespace velmo
