import QtQuick
import velmo

// Says in the chat how far the user has got with what was said without them.
Rectangle {
    id: line

    required property GroupSync sync

    color: Theme.surface

    Icon {
        id: symbol
        x: 14
        anchors.verticalCenter: parent.verticalCenter
        name: line.sync.symbol
        size: 13
        color: Theme.textSecondary
    }
    Hint {
        objectName: "sync-line"
        anchors.left: symbol.right
        anchors.leftMargin: 8
        anchors.right: parent.right
        anchors.rightMargin: 14
        anchors.verticalCenter: parent.verticalCenter
        text: line.sync.line
        wrap: false
    }
    Divider {
        width: parent.width
        anchors.bottom: parent.bottom
    }
}
