import QtQuick
import velmo

// A button with an icon before its text.
Button {
    id: control

    required property string symbol

    contentItem: Item {
        implicitWidth: row.implicitWidth
        implicitHeight: row.implicitHeight

        Row {
            id: row
            anchors.centerIn: parent
            spacing: 6

            Icon {
                anchors.verticalCenter: parent.verticalCenter
                name: control.symbol
                size: 13
                color: label.color
            }
            Label {
                id: label
                text: control.text
                color: control.color.a === 1 ? "white" : Theme.text
                font.pixelSize: control.small ? Theme.Compact : Theme.Body
                font.weight: Font.Medium
            }
        }
    }
}
