#include "app/start/termination.h"

#include <QCoreApplication>

#include <cerrno>
#include <csignal>
#include <sys/eventfd.h>

namespace velmo {
namespace {

/// Readable once a signal has come: its handler may do hardly more than write.
int asked() {
    static const int event = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return event;
}

void take_signal(int) {
    const int before = errno;
    ::eventfd_write(asked(), 1);
    errno = before;
}

/// Programs that velmo starts have the usual answer to it again.
void answer(int signal) {
    struct sigaction ours{};
    ours.sa_handler = take_signal;
    ours.sa_flags = SA_RESTART | static_cast<int>(SA_RESETHAND);
    ::sigaction(signal, &ours, nullptr);
}

/// Started by nohup, the program outlives its terminal.
bool is_ignored(int signal) {
    struct sigaction inherited{};
    return ::sigaction(signal, nullptr, &inherited) == 0 && inherited.sa_handler == SIG_IGN;
}

} // namespace

Termination::Termination() : m_asked(asked(), QSocketNotifier::Read) {
    QObject::connect(&m_asked, &QSocketNotifier::activated, qApp, [this] {
        m_asked.setEnabled(false);
        QCoreApplication::quit();
    });
    answer(SIGTERM);
    answer(SIGINT);
    if (!is_ignored(SIGHUP))
        answer(SIGHUP);
}

} // namespace velmo
