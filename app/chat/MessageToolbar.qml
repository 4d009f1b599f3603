import QtQuick
import velmo

// Buttons on top of the message under the pointer.
Rectangle {
    id: bar

    // A MessageRow, or null.
    property Item row

    signal reactionsWanted()

    parent: row
    // In a group that the user has left, nobody would see a reaction or a reply.
    visible: row !== null && !row.selecting && !row.item.isEvent && !row.view.group.left
    // Next to the time, which is below the text in a narrow chat.
    x: (row?.width ?? 0) - width - (row?.narrow ? 10 : 108)
    // If the beginning of a long message is out of view, the buttons stay at the top edge.
    y: row ? Math.max(row.contentTop - 6, Math.min(2 - row.y, row.height - height - 2)) : 0
    width: 52
    height: 26
    radius: 13
    color: Theme.dark ? Theme.card : "white"
    border.color: Theme.border

    Row {
        anchors.centerIn: parent
        spacing: 2

        IconButton {
            objectName: "hr-" + (bar.row?.item.id ?? "")
            symbol: "face-slightly-smiling"
            text: "React"
            size: 22
            onClicked: bar.reactionsWanted()
        }
        IconButton {
            objectName: "hp-" + (bar.row?.item.id ?? "")
            symbol: "reply"
            text: "Reply"
            size: 22
            enabled: bar.row?.item.canReply ?? false
            onClicked: bar.row.view.composer.reply(bar.row.item)
        }
    }
}
