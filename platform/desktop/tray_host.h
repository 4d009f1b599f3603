#pragma once
#include <QDBusServiceWatcher>
#include <QObject>

namespace velmo {

/// Whether the desktop has a tray that shows icons. This can change: a panel may start after velmo, end, and
/// come back.
class TrayHost : public QObject {
    Q_OBJECT

public:
    TrayHost();

    bool there() const { return m_there; }

Q_SIGNALS:
    void changed(bool there);
    /// Emitted once, when the desktop has first said whether there is a tray.
    void answered();

private Q_SLOTS:
    void ask();

private:
    void set(bool there);

    QDBusServiceWatcher m_watcher;
    bool m_there = false;
    bool m_answered = false;
};

} // namespace velmo
