#include "platform/desktop/notifications.h"

#include "platform/desktop/bus_call.h"

#include <QDBusServiceWatcher>

namespace velmo {

namespace {

constexpr auto service = "org.freedesktop.Notifications";
constexpr auto path = "/org/freedesktop/Notifications";
constexpr auto program = "velmo";
constexpr auto desktop_decides = -1; ///< how long a notification stays
constexpr uchar normal = 1, critical = 2;

QDBusMessage request(const char* method, const QVariantList& arguments = {}) {
    auto message = QDBusMessage::createMethodCall(service, path, service, method);
    message.setArguments(arguments);
    return message;
}

void close(uint id) { QDBusConnection::sessionBus().send(request("CloseNotification", {id})); }

QStringList actions_of(const Notification& notification, bool with_buttons) {
    QStringList actions{"default", "Open"};
    if (with_buttons)
        for (const auto& [action, label] : notification.buttons)
            actions << action << label;
    return actions;
}

} // namespace

Notifications::Notifications() {
    auto bus = QDBusConnection::sessionBus();
    bus.connect(service, path, service, "ActivationToken", this, SLOT(take_token(uint, QString)));
    bus.connect(service, path, service, "ActionInvoked", this, SLOT(take_action(uint, QString)));
    bus.connect(service, path, service, "NotificationClosed", this, SLOT(take_end(uint, uint)));
    auto* watcher = new QDBusServiceWatcher(service, bus, QDBusServiceWatcher::WatchForOwnerChange, this);
    connect(watcher, &QDBusServiceWatcher::serviceOwnerChanged, this,
            [this](const QString&, const QString& old_owner) {
                if (!old_owner.isEmpty())
                    forget_service();
            });
}

Notifications::~Notifications() {
    for (const auto id : std::as_const(m_shown))
        close(id);
}

void Notifications::show(const Notification& notification) {
    m_waiting.push_back(notification);
    if (!m_busy)
        go_on();
}

void Notifications::remove(const QString& tag) {
    std::erase_if(m_waiting, [&](const Notification& waiting) { return waiting.tag == tag; });
    if (m_sending == tag)
        m_sending.reset();
    if (const auto id = m_shown.take(tag))
        close(id);
}

void Notifications::go_on() {
    m_busy = !m_waiting.empty();
    if (!m_busy)
        return;
    if (!m_abilities)
        return ask_for_abilities();
    const auto next = std::move(m_waiting.front());
    m_waiting.pop_front();
    send(next);
}

void Notifications::ask_for_abilities() {
    call_on_bus(this, request("GetCapabilities"), [this](const QDBusPendingReply<QStringList>& names) {
        if (names.isValid())
            m_abilities = {names.value().contains("body-markup"), names.value().contains("actions")};
        else
            for (const auto& notification : std::exchange(m_waiting, {}))
                Q_EMIT not_shown(notification.tag);
        go_on();
    });
}

void Notifications::send(const Notification& notification) {
    m_sending = notification.tag;
    const QVariantList arguments{
        program, m_shown.value(notification.tag),
        program, // the icon: some desktops don't take that of the menu entry
        notification.title, m_abilities->markup ? notification.body.toHtmlEscaped() : notification.body,
        actions_of(notification, m_abilities->buttons),
        // velmo has a sound of its own for what is new.
        QVariantMap{{"desktop-entry", program},
                    {"suppress-sound", true},
                    {"urgency", QVariant::fromValue<uchar>(notification.urgent ? critical : normal)}},
        desktop_decides};
    call_on_bus(this, request("Notify", arguments),
                [this, tag = notification.tag](const QDBusPendingReply<uint>& id) {
                    if (!id.isValid())
                        Q_EMIT not_shown(tag);
                    else if (std::exchange(m_sending, {}))
                        m_shown[tag] = id.value();
                    else
                        close(id.value()); // removed in the meantime
                    go_on();
                });
}

/// A new service counts from 1 again: an old number would be that of another program's notification.
void Notifications::forget_service() {
    m_abilities.reset();
    m_shown.clear();
}

std::optional<QString> Notifications::tag_of(uint id) const {
    for (const auto& [tag, number] : m_shown.asKeyValueRange())
        if (number == id)
            return tag;
    return std::nullopt;
}

void Notifications::take_token(uint id, const QString& token) {
    if (tag_of(id))
        m_token = token;
}

/// The signals tell of every program's notifications.
void Notifications::take_action(uint id, const QString& action) {
    if (const auto tag = tag_of(id))
        Q_EMIT activated(*tag, action == "default" ? QString() : action, std::exchange(m_token, {}));
}

void Notifications::take_end(uint id, uint) {
    if (const auto tag = tag_of(id))
        m_shown.remove(*tag);
}

} // namespace velmo
