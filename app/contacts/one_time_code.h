#pragma once
#include "app/model/app_model.h"

#include <QElapsedTimer>
#include <QQmlParserStatus>

namespace velmo {

/// A contact link for somebody next to the user: it makes one person a contact without a question, within ten
/// minutes. While the page is open there is always a valid one; a used or expired link is replaced.
class OneTimeCode : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// Empty until there is one.
    Q_PROPERTY(QString link READ link NOTIFY changed)
    /// What happened to the previous link; empty if nothing did.
    Q_PROPERTY(QString outcome READ outcome NOTIFY changed)

public:
    explicit OneTimeCode(QObject* parent = nullptr);

    const QString& link() const { return m_link; }
    const QString& outcome() const { return m_outcome; }

Q_SIGNALS:
    void changed();
    /// Somebody became a contact through the link.
    void used(const QString& name);

private:
    void classBegin() override {}
    void componentComplete() override;

    void check();
    void renew();
    void take_redeemed(const QString& account);

    AppModel* m_app = nullptr;
    QString m_link;
    QString m_outcome;
    QElapsedTimer m_age;
    bool m_renewing = false;
    QTimer m_check;
};

} // namespace velmo
