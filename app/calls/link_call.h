#pragma once
#include "app/calls/calls.h"

#include <QQmlParserStatus>

namespace velmo {

/// Starts calls that others can join by a link, and joins such calls.
class LinkCall : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(Calls* calls MEMBER m_calls REQUIRED)
    /// The link that the user pasted. Unless the page was opened with a link, it starts with that of the last
    /// call they joined.
    Q_PROPERTY(QString link READ link WRITE set_link NOTIFY changed)
    Q_PROPERTY(bool busy READ busy NOTIFY changed)
    /// A short line; empty unless something went wrong.
    Q_PROPERTY(QString error READ error NOTIFY changed)

public:
    using QObject::QObject;

    const QString& link() const { return m_link; }
    void set_link(const QString& link);
    bool busy() const { return m_busy; }
    const QString& error() const { return m_error; }

    /// Directly between PCs, for up to four people.
    Q_INVOKABLE void startDirect();
    /// Through the server, for up to twenty people.
    Q_INVOKABLE void startGroup();
    Q_INVOKABLE void join();

Q_SIGNALS:
    void changed();
    /// The user has joined the call.
    void done();

private:
    void classBegin() override {}
    void componentComplete() override;
    void begin(Operation<std::string> call, QString (*failure)(const MessengerError&));
    void set(bool busy, const QString& error);

    AppModel* m_app = nullptr;
    Calls* m_calls = nullptr;
    QString m_link;
    bool m_busy = false;
    QString m_error;
};

} // namespace velmo
