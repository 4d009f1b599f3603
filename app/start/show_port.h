#pragma once
#include "platform/descriptor.h"

#include <QObject>
#include <QTcpServer>

namespace velmo {

/// Listens for later starts of velmo, which ask this one to show its window. Each sends the line "show",
/// optionally followed by a line with the desktop's activation token. Any program on this PC can connect, so
/// a connection is limited to that request and two seconds.
class ShowPort : public QObject {
    Q_OBJECT

public:
    /// Takes ownership of a listening socket.
    explicit ShowPort(Descriptor socket);

Q_SIGNALS:
    void show_requested(const QByteArray& activation_token);

private:
    void serve(QTcpSocket& caller);

    QTcpServer m_server;
};

} // namespace velmo
