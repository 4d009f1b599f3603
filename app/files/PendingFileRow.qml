import QtQuick
import velmo

// A file in the send box.
Rectangle {
    id: row

    required property var item
    required property int index

    signal removed()

    implicitHeight: 64
    radius: 10
    color: Theme.fill

    Rectangle {
        x: 8
        y: 8
        width: 48
        height: 48
        radius: 8
        color: Theme.fill

        Icon {
            anchors.centerIn: parent
            name: row.item.icon
            size: 22
            color: Theme.textSecondary
        }
        Picture {
            anchors.fill: parent
            radius: 8
            image: row.item.picture
        }
    }
    Column {
        x: 66
        anchors.verticalCenter: parent.verticalCenter
        width: remove.x - x - 10
        spacing: 2

        Label {
            width: parent.width
            text: row.item.name
        }
        Label {
            width: parent.width
            text: row.item.size
            color: Theme.textSecondary
            font.pixelSize: Theme.Small
        }
    }
    IconButton {
        id: remove
        objectName: "remove-pending-" + row.index
        anchors.verticalCenter: parent.verticalCenter
        x: parent.width - width - 8
        text: "Remove"
        symbol: "x"
        size: 22
        focusPolicy: row.ListView.isCurrentItem || activeFocus ? Qt.TabFocus : Qt.NoFocus
        onClicked: row.removed()
    }
}
