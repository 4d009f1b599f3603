#pragma once
#include <QObject>
#include <QStringList>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The licence notices of the software that velmo is built from, as collected during the build.
class Notices : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QStringList paragraphs READ paragraphs CONSTANT)

public:
    using QObject::QObject;

    static QStringList paragraphs();
};

} // namespace velmo
