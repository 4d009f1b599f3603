import QtQuick
import velmo

// One message.
Item {
    id: row

    required property var item

    objectName: "msg-" + item.id
    implicitHeight: text.y + text.height + 3

    Label {
        id: text
        x: 60
        y: row.item.startsGroup ? 8 : 2
        width: row.width - x - 110
        text: row.item.text
        wrap: true
    }
}
