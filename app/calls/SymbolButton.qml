import QtQuick
import velmo

// A button with an icon before its text.
Button {
    id: control

    required property string symbol
    // Whether there is no room for the text.
    property bool brief: false

    tip: brief ? text : ""

    contentItem: Item {
        implicitWidth: row.implicitWidth + (control.brief ? 10 : 0)
        implicitHeight: row.implicitHeight + (control.brief ? 6 : 0)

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
                visible: !control.brief
                text: control.text
                color: control.color.a === 1 ? "white" : Theme.text
                font.pixelSize: control.small ? Theme.Compact : Theme.Body
                font.weight: Font.Medium
            }
        }
    }
}
