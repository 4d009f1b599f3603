import QtQuick
import QtQuick.Layouts
import velmo

// A bar above the chat that shows a call: a badge with the content next to it.
Item {
    id: bar

    required property string symbol
    property color accent: Theme.green
    default property alias content: row.data

    implicitHeight: 60

    Rectangle {
        x: 12
        y: 8
        width: parent.width - 24
        height: 48
        radius: 14
        color: Theme.page
        border.color: Qt.alpha(bar.accent, 0.35)

        RowLayout {
            id: row
            anchors.fill: parent
            anchors.leftMargin: 10
            anchors.rightMargin: 10
            spacing: 10

            Rectangle {
                implicitWidth: 32
                implicitHeight: 32
                radius: 16
                color: bar.accent

                Icon {
                    anchors.centerIn: parent
                    name: bar.symbol
                    size: 16
                    color: "white"
                }
            }
        }
    }
}
