import QtQuick
import velmo

// The bar at the top of a page: its title, items beside the title, and buttons on the right.
Rectangle {
    id: header

    property string title
    property alias besideTitle: beside.data
    default property alias buttons: end.data

    implicitHeight: Theme.HeaderHeight
    color: Theme.surface
    Component.onCompleted: ScreenReaders.tell(header, title)

    Label {
        id: label
        x: 16
        width: Math.min(implicitWidth, end.x - x - beside.width - 16)
        anchors.verticalCenter: parent.verticalCenter
        text: header.title
        font.weight: Font.DemiBold
        Accessible.role: Accessible.Heading
    }
    Row {
        id: beside
        anchors.left: label.right
        anchors.leftMargin: 8
        anchors.verticalCenter: parent.verticalCenter
    }
    Row {
        id: end
        anchors.right: parent.right
        anchors.rightMargin: 16
        anchors.verticalCenter: parent.verticalCenter
        spacing: 8
    }
    Divider {
        width: parent.width
        anchors.bottom: parent.bottom
    }
}
