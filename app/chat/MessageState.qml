import QtQuick
import velmo

// The time of a message, and its delivery status.
Row {
    id: state

    required property var item
    property string tip

    spacing: 3

    Icon {
        visible: state.item.disappears
        anchors.verticalCenter: parent.verticalCenter
        name: "clock"
        size: 10
        color: Theme.textSecondary
    }
    Icon {
        visible: state.item.edited !== ""
        anchors.verticalCenter: parent.verticalCenter
        name: "pencil"
        size: 10
        color: Theme.textSecondary
    }
    Label {
        objectName: "time-" + state.item.id
        text: state.item.time
        color: Theme.textSecondary
        font.pixelSize: Theme.Small
    }
    DeliveryMark {
        visible: state.item.mine
        anchors.verticalCenter: parent.verticalCenter
        item: state.item
    }
    Tip {
        text: state.tip
    }
}
