import QtQuick
import velmo

// A message or a file in the chat of a call.
Item {
    id: line

    required property CallChat chat
    // A CallLine.
    required property var item
    readonly property bool isFile: item.file !== ""
    readonly property real room: Math.min(272, width - 32 - 36)

    width: ListView.view.width
    height: bubble.y + bubble.height

    Label {
        id: sender
        visible: !line.item.own
        x: 16
        width: line.room
        text: line.item.sender
        color: Qt.rgba(1, 1, 1, 0.6)
        font.pixelSize: Theme.Small
        font.weight: Font.DemiBold
        Accessible.role: Accessible.StaticText
    }
    Rectangle {
        id: bubble
        x: line.item.own ? line.width - width - 16 : 16
        y: sender.visible ? sender.height + 3 : 0
        width: content.width + 24
        height: content.height + 16
        radius: 18
        color: line.item.own ? Theme.accent : Qt.rgba(1, 1, 1, 0.12)

        Loader {
            id: content
            x: 12
            y: 8
            sourceComponent: line.isFile ? fileCard : text
        }
    }
    Component {
        id: text

        Label {
            width: Math.min(implicitWidth, line.room - 24)
            text: line.item.text
            color: "white"
            wrap: true
            Accessible.role: Accessible.StaticText
        }
    }
    Component {
        id: fileCard

        CallFileCard {
            chat: line.chat
            item: line.item
            width: line.room - 24
        }
    }
}
