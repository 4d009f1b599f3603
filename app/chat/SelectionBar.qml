import QtQuick
import velmo

// Replaces the composer while messages are being selected.
Rectangle {
    id: bar

    required property Selection selection

    readonly property int count: selection.messages.length

    implicitHeight: 52
    color: Theme.surface

    Divider {
        width: parent.width
    }
    Button {
        id: cancel
        objectName: "sel-cancel"
        anchors.verticalCenter: parent.verticalCenter
        x: 14
        small: true
        text: "Cancel"
        onClicked: bar.selection.stop()
    }
    Label {
        objectName: "sel-count"
        anchors.verticalCenter: parent.verticalCenter
        // Centred as long as the buttons leave room.
        x: Math.max(cancel.x + cancel.width + 8, Math.min((parent.width - width) / 2, remove.x - width - 8))
        text: bar.count === 0 ? "Select messages" : bar.count + " selected"
        color: bar.count === 0 ? Theme.textSecondary : Theme.text
        font.weight: Font.Medium
    }
    Button {
        id: remove
        objectName: "sel-delete"
        anchors.verticalCenter: parent.verticalCenter
        anchors.right: forward.left
        anchors.rightMargin: 14
        small: true
        text: "Delete"
        enabled: bar.count > 0
        onClicked: menu.openAbove(remove)

        contentItem: Row {
            spacing: 6

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "trash"
                size: 15
                color: remove.enabled ? Theme.red : Theme.textFaint
            }
            Label {
                anchors.verticalCenter: parent.verticalCenter
                text: remove.text
                font.pixelSize: Theme.Compact
                font.weight: Font.Medium
            }
        }
    }
    Button {
        id: forward
        objectName: "sel-forward"
        anchors.verticalCenter: parent.verticalCenter
        anchors.right: parent.right
        anchors.rightMargin: 14
        small: true
        primary: true
        text: "Forward"
        enabled: bar.selection.canForward
        onClicked: bar.selection.forward()

        contentItem: Row {
            spacing: 6

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: "forward"
                size: 14
                color: "white"
            }
            Label {
                anchors.verticalCenter: parent.verticalCenter
                text: forward.text
                color: "white"
                font.pixelSize: Theme.Compact
                font.weight: Font.Medium
            }
        }
    }
    Menu {
        id: menu

        // Stored when the menu opens, because choosing an entry ends the selection.
        property bool forEveryone: false

        onAboutToShow: forEveryone = bar.selection.canDeleteForEveryone

        MenuItem {
            objectName: "sel-delete-for-me"
            text: "Delete for Me"
            symbol: "trash"
            destructive: true
            onTriggered: bar.selection.remove()
        }
        MenuItem {
            objectName: "sel-delete-for-everyone"
            visible: menu.forEveryone
            text: "Delete for Everyone"
            symbol: "trash"
            destructive: true
            onTriggered: bar.selection.removeForEveryone()
        }
    }
}
