import QtQuick
import velmo

// Shown when the account takes long to open. Usually its key is in a keyring that asks for a password first, and some
// desktops show that question behind this window.
Item {
    id: view

    property bool waitsLong: false

    EmptyState {
        objectName: "opening"
        // Leaves the middle free, where desktops ask for the password.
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
