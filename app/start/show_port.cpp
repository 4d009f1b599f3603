#include "app/start/show_port.h"

#include <QTcpSocket>
#include <QTimer>

#include <chrono>

namespace velmo {

using namespace std::chrono_literals;

namespace {

constexpr qint64 longest_request = 8192;
constexpr auto longest_wait = 2s;

} // namespace

ShowPort::ShowPort(Descriptor socket) {
    m_server.setSocketDescriptor(socket.release());
    connect(&m_server, &QTcpServer::newConnection, this, [this] {
        while (auto* caller = m_server.nextPendingConnection())
            serve(*caller);
    });
}

void ShowPort::serve(QTcpSocket& caller) {
    const auto take_request = [this, &caller] {
        // The connection is already closed if the caller took too long.
        const auto lines = (caller.isOpen() ? caller.readAll() : QByteArray()).split('\n');
        caller.disconnect(this);
        caller.abort();
        caller.deleteLater();
        if (lines.front().trimmed() == "show")
            Q_EMIT show_requested(lines.value(1).trimmed());
    };
    caller.setReadBufferSize(longest_request);
    // Callers send both lines at once, so don't wait for a second line after the first.
    connect(&caller, &QTcpSocket::readyRead, this, [&caller, take_request] {
        if (caller.canReadLine() || caller.bytesAvailable() == longest_request)
            take_request();
    });
    connect(&caller, &QTcpSocket::readChannelFinished, this, take_request);
    QTimer::singleShot(longest_wait, &caller, &QTcpSocket::abort);
}

} // namespace velmo
