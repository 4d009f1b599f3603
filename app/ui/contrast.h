#pragma once
#include <QColor>
#include <QObject>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The contrast ratio of two colours, from 1 to 21. Small text needs at least 4.5.
double contrast(const QColor& one, const QColor& other);

/// The same hue, darkened or lightened just enough to be readable on the background.
QColor readable(const QColor& colour, const QColor& background);

/// Makes readable() available in QML: `color: Contrast.readable(item.authorColor, Theme.background)`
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
