import QtQuick
import velmo

// A person's name on their tile, with what they have on.
Rectangle {
    id: chip

    // A CallTile.
    required property var item
    required property bool small
    required property bool showsSound
    // For the name.
    required property real room

    width: row.width + (small ? 14 : 20)
    height: row.height + (small ? 6 : 10)
    radius: height / 2
    color: Qt.rgba(0, 0, 0, 0.35)

    Row {
        id: row
        anchors.centerIn: parent
        spacing: 5

        Row {
            visible: chip.item.mic
            anchors.verticalCenter: parent.verticalCenter
            height: 10
            spacing: 1.5

            Repeater {
                model: [0.6, 1, 0.75]

                Rectangle {
                    required property int index
                    required property real modelData

                    anchors.bottom: parent.bottom
                    width: 2.5
                    height: Math.round(Math.min(1, chip.item.level * modelData * (1 + 0.1 * index)) * 7 + 3)
                    radius: 1
                    color: "white"
                }
            }
        }
        Icon {
            visible: !chip.item.mic
            anchors.verticalCenter: parent.verticalCenter
            name: "mic-off"
            size: 11
            color: "white"
        }
        Icon {
            visible: chip.item.screen
            anchors.verticalCenter: parent.verticalCenter
            name: "screen-share"
            size: 11
            color: "white"
        }
        Icon {
            visible: chip.item.sound && chip.showsSound
            anchors.verticalCenter: parent.verticalCenter
            name: "music"
            size: 11
            color: "white"
        }
        Label {
            visible: chip.room > 0
            width: Math.min(implicitWidth, chip.room)
            text: chip.item.name
            color: "white"
            font.pixelSize: chip.small ? Theme.Tiny : Theme.Small
            font.weight: Font.DemiBold
        }
    }
}
