import QtQuick
import velmo

// Shows in the chat how much has been fetched of what was said while the user was away.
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
