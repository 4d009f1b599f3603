#pragma once
#include "app/calls/calls.h"
#include "app/model/errand.h"

#include <QQmlParserStatus>

namespace velmo {

/// Starts calls that others can join by a link, and joins such calls. done() tells that the user is in one.
class LinkCall : public Errand, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(Calls* calls MEMBER m_calls REQUIRED)
    /// The link that the user pasted. Unless the page was opened with a link, it starts with that of the last
    /// call they joined.
    Q_PROPERTY(QString link READ link WRITE set_link NOTIFY changed)

public:
    using Errand::Errand;

    const QString& link() const { return m_link; }
    void set_link(const QString& link);

    /// Directly between PCs, for up to four people.
    Q_INVOKABLE void startDirect();
    /// Through the server, for up to twenty people.
    Q_INVOKABLE void startGroup();
    Q_INVOKABLE void join();

private:
    void classBegin() override {}
    void componentComplete() override;
    void begin(Operation<std::string> call, QString (*failure)(const MessengerError&));

    AppModel* m_app = nullptr;
    Calls* m_calls = nullptr;
    QString m_link;
};

} // namespace velmo
