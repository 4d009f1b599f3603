#pragma once
#include "platform/descriptor.h"

#include <QObject>
#include <QTcpServer>

namespace velmo {

/// Listens for later starts of velmo. Each sends the line "show", and perhaps a second one with the token by
/// which the desktop lets a window come forward. Every program on this PC can connect, so nobody gets more
/// than that line and two seconds.
class ShowPort : public QObject {
    Q_OBJECT

public:
    /// Takes over a listening socket.
    explicit ShowPort(Descriptor socket);

Q_SIGNALS:
    void show_requested(const QByteArray& activation_token);

private:
    void serve(QTcpSocket& caller);

    QTcpServer m_server;
};

} // namespace velmo
