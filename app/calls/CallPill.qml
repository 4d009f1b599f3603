import QtQuick
import velmo

// A small dark bubble on top of the call's pictures.
Rectangle {
    default property alias content: row.data
    property alias spacing: row.spacing
    property real horizontalPadding: 12
    property real verticalPadding: 6

    implicitWidth: row.width + 2 * horizontalPadding
    implicitHeight: row.height + 2 * verticalPadding
    radius: height / 2
    color: Qt.rgba(0, 0, 0, 0.55)

    Row {
        id: row
        anchors.centerIn: parent
        spacing: 8
    }
}
