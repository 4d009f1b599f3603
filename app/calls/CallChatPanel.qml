import QtQuick
import velmo

// The chat of a direct call, shown next to it. It is deleted when the call ends.
FocusScope {
    id: panel

    required property RunningCall call
    readonly property CallChat chat: call.chat

    signal filesWanted()
    signal leftByPointer()

    objectName: "call-chat-panel"
    Component.onCompleted: field.forceActiveFocus()

    Rectangle {
        anchors.fill: parent
        color: "#1f1f1f"
    }
    Item {
        id: header
        width: parent.width
        height: 46

        Label {
            x: 16
            anchors.verticalCenter: parent.verticalCenter
            text: "This call's chat"
            color: "white"
            font.pixelSize: Theme.Subtitle
            font.weight: Font.DemiBold
            Accessible.role: Accessible.Heading
        }
        IconButton {
            objectName: "call-chat-close"
            anchors.right: parent.right
            anchors.rightMargin: 16
            anchors.verticalCenter: parent.verticalCenter
            text: "Close"
            symbol: "x"
            size: 22
            iconSize: 12
            iconColor: Qt.rgba(1, 1, 1, 0.8)
            color: Qt.rgba(1, 1, 1, 0.18)
            hoverColor: Qt.rgba(1, 1, 1, 0.28)
            onClicked: {
                if (!activeFocus)
                    panel.leftByPointer();
                panel.chat.open = false;
            }
        }
        Rectangle {
            anchors.bottom: parent.bottom
            width: parent.width
            height: 1
            color: Qt.rgba(1, 1, 1, 0.1)
        }
    }
    ListView {
        id: list
        objectName: "call-chat-list"
        visible: count > 0
        anchors.top: header.bottom
        anchors.bottom: writing.top
        width: parent.width
        topMargin: 12
        footer: Item { height: 12 }
        spacing: 8
        clip: true
        interactive: false
        model: panel.chat.lines
        delegate: CallChatLine {
            chat: panel.chat
        }
        // Keeps the newest line in view until the user scrolls. The heights of the lines are only known after the lines
        // were added.
        property bool showsEnd: true
        function followEnd() {
            if (showsEnd)
                Qt.callLater(positionViewAtEnd);
        }
        onCountChanged: {
            showsEnd = true;
            followEnd();
        }
        onHeightChanged: followEnd()
        onContentHeightChanged: followEnd()
        Accessible.role: Accessible.List

        WheelScroll {
            view: list
            onWheel: list.showsEnd = false
        }
    }
    Column {
        visible: list.count === 0
        anchors.centerIn: parent
        width: parent.width - 48
        spacing: 8

        Icon {
            anchors.horizontalCenter: parent.horizontalCenter
            name: "messages-square"
            size: 28
            color: Qt.rgba(1, 1, 1, 0.5)
        }
        Label {
            width: parent.width
            text: "No messages yet"
            color: "white"
            font.pixelSize: Theme.Subtitle
            font.weight: Font.DemiBold
            horizontalAlignment: Text.AlignHCenter
        }
        Hint {
            width: parent.width
            text: "Messages are peer-to-peer and vanish when you leave."
            color: Qt.rgba(1, 1, 1, 0.6)
            font.pixelSize: Theme.Compact
            horizontalAlignment: Text.AlignHCenter
        }
    }
    Item {
        id: writing
        anchors.bottom: parent.bottom
        width: parent.width
        height: 54

        Rectangle {
            width: parent.width
            height: 1
            color: Qt.rgba(1, 1, 1, 0.1)
        }
        IconButton {
            id: file
            objectName: "call-chat-file"
            x: 8
            anchors.verticalCenter: parent.verticalCenter
            text: "Send a file to everyone"
            symbol: "paperclip"
            size: 30
            iconSize: 18
            iconColor: Qt.rgba(1, 1, 1, 0.6)
            hoverColor: Qt.rgba(1, 1, 1, 0.15)
            onClicked: panel.filesWanted()
        }
        Rectangle {
            anchors.left: file.right
            anchors.leftMargin: 6
            anchors.right: send.left
            anchors.rightMargin: 10
            anchors.verticalCenter: parent.verticalCenter
            height: 30
            radius: 15
            color: Qt.rgba(1, 1, 1, 0.1)
            border.width: field.activeFocus ? 2 : 0
            border.color: Theme.accent

            TextField {
                id: field
                objectName: "call-chat-input"
                x: 14
                width: parent.width - 28
                anchors.verticalCenter: parent.verticalCenter
                bare: true
                focus: true
                color: "white"
                placeholderText: "Message"
                placeholderTextColor: Qt.rgba(1, 1, 1, 0.6)
                text: panel.chat.draft
                onTextEdited: panel.chat.draft = text
                onAccepted: panel.chat.send()
            }
        }
        IconButton {
            id: send
            objectName: "call-chat-send"
            anchors.right: parent.right
            anchors.rightMargin: 12
            anchors.verticalCenter: parent.verticalCenter
            text: "Send"
            symbol: "arrow-up"
            size: 30
            iconSize: 16
            iconColor: enabled ? "white" : Qt.rgba(1, 1, 1, 0.5)
            color: enabled ? Theme.accent : Qt.rgba(1, 1, 1, 0.18)
            hoverColor: Qt.lighter(Theme.accent, 1.08)
            opacity: 1
            enabled: field.displayText.trim() !== "" && !panel.chat.sending
            onClicked: panel.chat.send()
        }
    }
    Connections {
        target: panel.chat
        function onDraftChanged() {
            if (field.text !== panel.chat.draft)
                field.text = panel.chat.draft;
        }
    }
}
