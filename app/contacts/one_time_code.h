#pragma once
#include "app/model/app_model.h"

#include <QElapsedTimer>
#include <QQmlParserStatus>

namespace velmo {

/// A contact link for whoever stands beside the user: it makes one person a contact without a question, for
/// ten minutes. While the page is open there is always a good one: a used or old one makes way for the next.
class OneTimeCode : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// Empty until there is one.
    Q_PROPERTY(QString link READ link NOTIFY changed)
    /// What happened to the last one; empty as long as nothing did.
    Q_PROPERTY(QString note READ note NOTIFY changed)

public:
    explicit OneTimeCode(QObject* parent = nullptr);

    const QString& link() const { return m_link; }
    const QString& note() const { return m_note; }

Q_SIGNALS:
    void changed();
    /// Somebody became a contact by it.
    void used(const QString& name);

private:
    void classBegin() override {}
    void componentComplete() override;

    void check();
    void renew();
    void take_redeemed(const QString& account);

    AppModel* m_app = nullptr;
    QString m_link;
    QString m_note;
    QElapsedTimer m_age;
    bool m_renewing = false;
    QTimer m_check;
};

} // namespace velmo
