import QtQuick
import velmo

// The delivery status of a message from the user.
Icon {
    id: mark

    required property var item

    objectName: item.failed ? "fail-" + item.id : ""
    name: item.progress
    size: 12
    color: item.failed ? Theme.red : Theme.textSecondary

    Rectangle {
        visible: mark.item.isRead
        anchors.fill: parent
        radius: 6
        color: Theme.accent

        Icon {
            anchors.centerIn: parent
            name: "check"
            size: 8
            color: "white"
        }
    }
}
