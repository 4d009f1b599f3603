import QtQuick
import velmo

// Shows who the chat is with, and has the buttons for the chat as a whole.
Rectangle {
    id: header

    required property Home home
    required property ChatView view
    required property ChatCalls calls
    readonly property ChatHeading heading: view.heading

    implicitHeight: Theme.HeaderHeight
    color: Theme.surface

    Clickable {
        id: title
        objectName: "chat-title"
        // Centred as long as the buttons leave room.
        x: Math.max(4, Math.min((parent.width - width) / 2, notes.x - width - 4))
        anchors.verticalCenter: parent.verticalCenter
        width: Math.min(implicitWidth, notes.x - 8)
        horizontalPadding: 12
        verticalPadding: 4
        hoverColor: "transparent"
        text: header.heading.title
        onClicked: header.view.home.openPage(Home.Info)
        Accessible.description: header.heading.status

        contentItem: Item {
            implicitWidth: Math.max(caption.implicitWidth + 2 * lock.room, status.implicitWidth)
            implicitHeight: caption.height + (status.visible ? status.height : 0)

            Icon {
                id: lock

                readonly property real room: visible ? width + 4 : 0

                visible: header.view.secret
                x: caption.x + (caption.width - caption.paintedWidth) / 2 - room
                anchors.verticalCenter: caption.verticalCenter
                name: "lock"
                size: 11
                color: Theme.text
            }
            Label {
                id: caption
                x: lock.room
                width: parent.width - 2 * x
                text: header.heading.title
                font.weight: Font.DemiBold
                horizontalAlignment: Text.AlignHCenter
            }
            Label {
                id: status
                objectName: "chat-status"
                visible: text !== ""
                y: caption.height
                width: parent.width
                text: header.heading.status
                color: Theme.textSecondary
                font.pixelSize: Theme.Small
                horizontalAlignment: Text.AlignHCenter
            }
        }
    }
    IconButton {
        id: notes
        objectName: "chat-notes"
        anchors.right: calls.left
        anchors.rightMargin: 2
        anchors.verticalCenter: parent.verticalCenter
        text: "This chat's prompt editor, and your to-dos"
        symbol: "notebook-pen"
        iconColor: header.home.notes.shown ? Theme.accent : Theme.textSecondary
        onClicked: header.home.notes.toggle()
    }
    CallButtons {
        id: calls
        visible: !header.view.group.left
        home: header.home
        chatCalls: header.calls
        anchors.right: info.left
        anchors.rightMargin: 4
        anchors.verticalCenter: parent.verticalCenter
        width: visible ? implicitWidth : 0
    }
    IconButton {
        id: info
        objectName: "chat-info"
        anchors.right: parent.right
        anchors.rightMargin: 12
        anchors.verticalCenter: parent.verticalCenter
        text: "Info"
        symbol: "info"
        onClicked: title.clicked()
    }
    Divider {
        width: parent.width
        anchors.bottom: parent.bottom
    }
}
