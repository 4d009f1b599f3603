#pragma once
#include <QObject>
#include <QStringList>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The notices of the software that velmo is built from, as they were collected when it was.
class Notices : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QStringList paragraphs READ paragraphs CONSTANT)

public:
    using QObject::QObject;

    static QStringList paragraphs();
};

} // namespace velmo
