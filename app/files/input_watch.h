#pragma once
#include <QObject>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Determines whether the current event was caused by the user.
class InputWatch : public QObject {
    Q_OBJECT
    QML_ELEMENT

public:
    InputWatch();

    Q_INVOKABLE bool userActs() const { return m_user_acts; }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;
    bool event(QEvent* event) override;

private:
    bool m_user_acts = false;
};

} // namespace velmo
