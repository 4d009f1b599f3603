#pragma once
#include <QObject>
#include <QStringList>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The people whom the user picks out of a list, in the order in which they do.
class Picks : public QObject {
    Q_OBJECT
    QML_ELEMENT
    /// How many there may be; -1: any number.
    Q_PROPERTY(int most MEMBER m_most NOTIFY changed)
    Q_PROPERTY(QStringList accounts READ accounts NOTIFY changed)
    Q_PROPERTY(bool full READ is_full NOTIFY changed)

public:
    using QObject::QObject;

    const QStringList& accounts() const { return m_accounts; }
    bool is_full() const { return m_most >= 0 && m_accounts.size() >= m_most; }

    /// Picks somebody, unless there are enough, or lets them go.
    Q_INVOKABLE void toggle(const QString& account);
    /// For somebody who can't be picked any more.
    Q_INVOKABLE void drop(const QString& account);

Q_SIGNALS:
    void changed();

private:
    int m_most = -1;
    QStringList m_accounts;
};

} // namespace velmo
