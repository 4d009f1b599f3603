import QtQuick
import velmo

// Shown when the account takes long to open. Usually its key is in a keyring that asks for a password first, and some
// desktops show that question behind this window. With the key, only an account with very many messages takes long,
// once after an update.
Item {
    id: view

    required property Shell shell
    property bool waitsLong: false
    property bool readsLong: false

    EmptyState {
        objectName: "opening"
        // Leaves the middle free, where desktops ask for the password.
        anchors.horizontalCenter: parent.horizontalCenter
        y: 0.08 * parent.height
        width: Math.min(parent.width - 40, 380)
        symbol: view.readsLong ? "loader" : "key-round"
        title: "Opening your account…"
        hint: view.readsLong ? "velmo is preparing your messages for searching. This happens once after an update, and can take a minute."
            : "Your keyring may be asking for its password. Look behind this window, too."
            + (view.waitsLong ? "\n\nIf there is no such question, log out of your desktop and in again." : "")
    }
    Timer {
        running: true
        interval: 60000
        onTriggered: view.waitsLong = true
    }
    Timer {
        running: view.shell.hasKey
        interval: 1000
        onTriggered: view.readsLong = true
    }
}
