import QtQuick
import QtQuick.Templates as T
import velmo

// The messages of the open chat.
Item {
    id: messages

    required property ChatView view
    readonly property alias list: list

    MessageList {
        id: list
        objectName: "messages"
        anchors.fill: parent
        model: messages.view.messages
        complete: messages.view.messages.complete
        delegate: MessageRow {}
    }
    ScrollBar {
        anchors.right: parent.right
        height: parent.height
        orientation: Qt.Vertical
        size: list.pageSize
        position: list.position
        onPositionChanged: {
            if (pressed)
                list.scrollToPosition(position);
        }
    }
}
