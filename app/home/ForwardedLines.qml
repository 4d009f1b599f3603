import QtQuick
import velmo

// Shows one of the messages to forward.
SectionRow {
    id: row

    required property var message

    contentItem: Item {
        implicitHeight: Math.max(40, lines.height)

        Rectangle {
            width: 40
            height: 40
            radius: 8
            color: Qt.alpha(Theme.accent, 0.14)

            Icon {
                anchors.centerIn: parent
                name: row.message.icon
                size: 18
                color: Theme.accent
            }
            Picture {
                anchors.fill: parent
                radius: 8
                image: row.message.picture
            }
        }
        Column {
            id: lines
            anchors.verticalCenter: parent.verticalCenter
            x: 50
            width: parent.width - x

            Label {
                visible: text !== ""
                width: parent.width
                text: row.message.author
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                font.weight: Font.DemiBold
            }
            Label {
                width: parent.width
                text: row.message.text
                wrap: true
                maximumLineCount: 2
            }
        }
    }
}
