import QtQuick
import velmo

// A person's name on their tile, with icons for what they have switched on.
Rectangle {
    id: chip

    // A CallTile.
    required property var item
    required property bool small
    required property bool showsSound
    // The width available for the whole label.
    required property real room
    readonly property real margins: small ? 14 : 20
    readonly property int symbols: 1 + (item.screen ? 1 : 0) + (item.sound && showsSound ? 1 : 0)
    readonly property real nameRoom: room - margins - symbols * (11 + row.spacing)

    width: row.width + margins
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
            // The name is hidden when only the avatar fits.
            visible: chip.nameRoom >= 20
            width: Math.min(implicitWidth, chip.nameRoom)
            text: chip.item.name
            color: "white"
            font.pixelSize: chip.small ? Theme.Tiny : Theme.Small
            font.weight: Font.DemiBold
        }
    }
}
