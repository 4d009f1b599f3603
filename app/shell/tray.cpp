/*
 * Joins two inputs to one QML icon: the host's signals create or drop the icon, and show() keeps
 * the state that the properties expose. The icon gets this object as its tray property. A script
 * run creates no host, so take_host() never runs and states go to report() instead.
 */
#include "app/shell/tray.h"

#include "app/model/report.h"
#include "app/ui/window.h"
#include "core/log.h"

#include <QQmlComponent>
#include <QQmlEngine>

namespace velmo {

Tray::Tray(QQmlEngine& engine, bool scripted) : m_engine(&engine) {
    if (scripted) {
        m_there = true;
        return;
    }
    m_host = std::make_unique<TrayHost>();
    connect(m_host.get(), &TrayHost::answered, this, &Tray::take_host);
    connect(m_host.get(), &TrayHost::changed, this, &Tray::take_host);
}

Tray::~Tray() = default;

void Tray::take_host() {
    // Compares with the outcome, not the last answer: if the host has a tray but the icon failed,
    // m_there is false and another signal tries again.
    if (m_there == m_host->there())
        return;
    m_icon.reset();
    if (m_host->there()) {
        QQmlComponent component(m_engine, view_file("TrayIcon"));
        // Qt would crash if the file contained an error.
        if (component.isReady())
            m_icon.reset(component.createWithInitialProperties({{"tray", QVariant::fromValue(this)}}));
        if (!m_icon)
            log::warn("velmo::shell", "no tray icon: {}", component.errorString().toStdString());
        // If the icon can't be shown, a window hidden in the tray would be out of reach.
        else if (!m_icon->property("available").toBool())
            m_icon.reset();
    }
    m_there = m_icon != nullptr;
    Q_EMIT thereChanged();
}

void Tray::show(const State& state) {
    // The first state goes through even if it equals the defaults, so that a script run reports
    // it.
    const bool is_first = !std::exchange(m_reported, true);
    if (!is_first && state == m_state)
        return;
    m_state = state;
    if (!m_host)
        report({{"tray", json::Object{{"unread", state.unread},
                                      {"dnd", state.do_not_disturb},
                                      {"pin", state.pin},
                                      {"locked", state.locked}}}});
    Q_EMIT changed();
}

} // namespace velmo
