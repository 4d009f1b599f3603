#include "platform/desktop/tests/fake_desktop.h"

#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDeadlineTimer>
#include <QDesktopServices>
#include <gtest/gtest.h>

#include <array>

namespace velmo {

namespace {

QDBusConnection second_connection() {
    use_private_session_bus();
    if (!QCoreApplication::instance()) {
        static int count = 1;
        static char name[] = "desktop-tests";
        static char* arguments[] = {name, nullptr};
        static const QCoreApplication application(count, arguments);
    }
    return QDBusConnection::connectToBus(QDBusConnection::SessionBus, "services");
}

constexpr std::array schemes{"https", "mailto", "file", "smb"};

} // namespace

FakeDesktop::FakeDesktop() : m_services(second_connection()) {}

void FakeDesktop::offer(const char* name, const char* path, QObject& service) {
    ASSERT_TRUE(m_services.registerObject(path, &service, QDBusConnection::ExportAllContents));
    ASSERT_TRUE(m_services.registerService(name));
}

void FakeDesktop::withdraw(const char* name, const char* path) {
    m_services.unregisterService(name);
    m_services.unregisterObject(path);
}

void FakeDesktop::tell_change(const char* path, const char* interface, const QVariantMap& values) {
    auto news = QDBusMessage::createSignal(path, "org.freedesktop.DBus.Properties", "PropertiesChanged");
    news << interface << values << QStringList();
    m_services.send(news);
}

void FakeDesktop::deliver() const {
    // Each answer comes after everything that was sent before the question.
    for (const auto& bus : {m_services, QDBusConnection::sessionBus()})
        bus.interface()->isServiceRegistered("org.freedesktop.DBus");
}

void FakeDesktop::wait_until(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(60'000);
    while (!condition() && !deadline.hasExpired())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
    EXPECT_TRUE(condition()) << "waited in vain";
}

FakePrograms::FakePrograms() {
    for (const char* scheme : schemes)
        QDesktopServices::setUrlHandler(scheme, this, "open");
}

FakePrograms::~FakePrograms() {
    for (const char* scheme : schemes)
        QDesktopServices::unsetUrlHandler(scheme);
}

} // namespace velmo
