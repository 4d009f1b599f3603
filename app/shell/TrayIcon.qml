import QtQml
import Qt.labs.platform as Desktop
import velmo

// Create this only while the desktop has a tray: Qt checks once, and remembers a "no" until the program ends.
Desktop.SystemTrayIcon {
    id: icon

    required property Tray tray

    visible: true
    icon.source: "qrc:/logo.svg"
    tooltip: tray.locked ? "velmo — Locked"
        : tray.doNotDisturb ? "velmo — Do Not Disturb"
        : tray.unread > 0 ? `velmo — ${tray.unread} unread` : "velmo"
    onActivated: reason => {
        if (reason !== Desktop.SystemTrayIcon.Context)
            tray.openWanted();
    }
    menu: Desktop.Menu {
        Desktop.MenuItem {
            text: icon.tray.locked ? "Unlock velmo…" : "Open velmo"
            onTriggered: icon.tray.openWanted()
        }
        Desktop.MenuItem {
            text: "Do Not Disturb"
            visible: !icon.tray.locked
            checkable: true
            checked: icon.tray.doNotDisturb
            onTriggered: icon.tray.doNotDisturbToggled()
        }
        Desktop.MenuItem {
            text: "Lock velmo"
            visible: !icon.tray.locked && icon.tray.hasPin
            onTriggered: icon.tray.lockWanted()
        }
        Desktop.MenuSeparator {}
        Desktop.MenuItem {
            text: "Quit velmo"
            onTriggered: icon.tray.quitWanted()
        }
    }
}
