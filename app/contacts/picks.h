#pragma once
#include <QObject>
#include <QStringList>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The people whom the user selects from a list, in the order they were selected.
class Picks : public QObject {
    Q_OBJECT
    QML_ELEMENT
    /// The maximum number; -1: unlimited.
    Q_PROPERTY(int most MEMBER m_most NOTIFY changed)
    Q_PROPERTY(QStringList accounts READ accounts NOTIFY changed)
    Q_PROPERTY(bool full READ is_full NOTIFY changed)

public:
    using QObject::QObject;

    const QStringList& accounts() const { return m_accounts; }
    bool is_full() const { return m_most >= 0 && m_accounts.size() >= m_most; }

    /// Selects somebody, unless the maximum is reached, or deselects them.
    Q_INVOKABLE void toggle(const QString& account);
    /// Deselects somebody who is no longer available.
    Q_INVOKABLE void drop(const QString& account);

Q_SIGNALS:
    void changed();

private:
    int m_most = -1;
    QStringList m_accounts;
};

} // namespace velmo
