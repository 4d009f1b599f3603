import QtQuick
import velmo

// What the window shows of an open account.
Item {
    EmptyState {
        anchors.centerIn: parent
        width: 300
        symbol: "messages-square"
        title: "No chat selected"
        hint: "Pick a chat, or add a contact to start one."
        iconSize: 44
    }
}
