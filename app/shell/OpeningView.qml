import QtQuick
import velmo

// What the window shows while the account takes long to open. Mostly its key lies in a keyring that asks for a password
// first, and some desktops ask behind this window.
Item {
    id: view

    property bool waitsLong: false

    EmptyState {
        objectName: "opening"
        // Desktops ask in the middle.
        anchors.horizontalCenter: parent.horizontalCenter
        y: 0.08 * parent.height
        width: Math.min(parent.width - 40, 380)
        symbol: "key-round"
        title: "Opening your account…"
        hint: "Your keyring may be asking for its password. Look behind this window, too."
            + (view.waitsLong ? "\n\nIf there is no such question, log out of your desktop and in again." : "")
    }
    Timer {
        running: true
        interval: 60000
        onTriggered: view.waitsLong = true
    }
}
