#pragma once
#include <QColor>
#include <QObject>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// How much two colours differ in brightness, from 1 to 21. Small text needs 4.5.
double contrast(const QColor& one, const QColor& other);

/// The same hue, only as much darker or lighter as it takes to be read on that background.
QColor readable(const QColor& colour, const QColor& background);

/// The same for QML: `color: Contrast.readable(item.authorColor, Theme.background)`
class Contrast : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE QColor readable(const QColor& colour, const QColor& background) const {
        return velmo::readable(colour, background);
    }
};

} // namespace velmo
