#include "platform/desktop/sleep_block.h"

#include "platform/desktop/bus_call.h"

#include <utility>

namespace velmo {

/// If the system doesn't support this, the PC sleeps as usual.
void SleepBlock::set(bool on) {
    if (std::exchange(m_on, on) == on)
        return;
    m_block = {};
    if (!on)
        return;
    auto request = QDBusMessage::createMethodCall("org.freedesktop.login1", "/org/freedesktop/login1",
                                                  "org.freedesktop.login1.Manager", "Inhibit");
    request << "sleep" << "velmo" << "sends and receives files" << "block";
    call_on_bus(QDBusConnection::systemBus(), this, request,
                [this](const QDBusPendingReply<QDBusUnixFileDescriptor>& answer) {
                    if (answer.isValid() && m_on) // otherwise the work was finished before the answer came
                        m_block = answer.value();
                });
}

} // namespace velmo
