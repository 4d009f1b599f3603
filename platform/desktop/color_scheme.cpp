#include "platform/desktop/color_scheme.h"

#include "platform/desktop/bus_call.h"

#include <QEventLoop>
#include <QTimer>

namespace velmo {

namespace {

constexpr auto service = "org.freedesktop.portal.Desktop";
constexpr auto path = "/org/freedesktop/portal/desktop";
constexpr auto interface = "org.freedesktop.portal.Settings";
constexpr auto group = "org.freedesktop.appearance";
constexpr auto key = "color-scheme";
constexpr uint prefers_dark = 1;

} // namespace

ColorScheme::ColorScheme() {
    qRegisterMetaType<QDBusVariant>(); // without this, the signal finds no slot for its argument
    QDBusConnection::sessionBus().connect(service, path, interface, "SettingChanged", this,
                                          SLOT(on(QString, QString, QDBusVariant)));
    auto question = QDBusMessage::createMethodCall(service, path, interface, "Read");
    question << group << key;
    call_on_bus(this, question, [this](const QDBusPendingReply<QDBusVariant>& answer) {
        if (answer.isValid())
            set(answer.value().variant());
        m_answered = true;
        Q_EMIT answered();
    });
}

void ColorScheme::wait_for_first_answer(std::chrono::milliseconds at_most) {
    QEventLoop loop;
    connect(this, &ColorScheme::answered, &loop, &QEventLoop::quit);
    QTimer::singleShot(at_most, &loop, &QEventLoop::quit);
    if (!m_answered)
        loop.exec(QEventLoop::ExcludeUserInputEvents);
}

void ColorScheme::on(const QString& in_group, const QString& of_key, const QDBusVariant& value) {
    if (in_group == group && of_key == key)
        set(value.variant());
}

void ColorScheme::set(const QVariant& value) {
    // The portal's answer has one more level of wrapping than its signal.
    if (const auto inner = value.value<QDBusVariant>().variant(); inner.isValid())
        return set(inner);
    const bool dark = value.toUInt() == prefers_dark;
    if (std::exchange(m_dark, dark) != dark)
        Q_EMIT changed(dark);
}

} // namespace velmo
