import QtQuick
import velmo

// Another person who has the note open.
Pill {
    id: chip

    required property var writer
    property real widest: 200

    width: Math.min(row.implicitWidth + 14, widest)
    height: row.implicitHeight + 4
    color: Qt.rgba(writer.color.r, writer.color.g, writer.color.b, 0.15)

    Row {
        id: row
        x: 7
        y: 2
        spacing: 4

        Rectangle {
            anchors.verticalCenter: parent.verticalCenter
            width: 8
            height: 8
            radius: 4
            color: chip.writer.color
        }
        Label {
            width: Math.min(implicitWidth, chip.widest - 26)
            text: chip.writer.name
            font.pixelSize: Theme.Small
            font.weight: Font.Medium
            Accessible.role: Accessible.StaticText
        }
    }
}
