import QtQuick
import velmo

// Shown while nobody else is in the call.
Column {
    id: view

    required property RunningCall call
    // The available height.
    required property real room
    readonly property var state: call.state
    readonly property bool joins: !state.server && state.voiceChannel

    spacing: 10

    Icon {
        visible: view.room >= 130
        anchors.horizontalCenter: parent.horizontalCenter
        name: "users"
        size: 30
        color: Qt.rgba(1, 1, 1, 0.8)
    }
    Label {
        width: parent.width
        text: view.joins ? "Joining the voice channel…"
            : view.state.calling && view.state.inChat ? `Calling ${Texts.inSentence(view.state.title)}…`
            : "Waiting for others"
        color: "white"
        font.pixelSize: Theme.Title
        font.weight: Font.DemiBold
        horizontalAlignment: Text.AlignHCenter
        Accessible.role: Accessible.StaticText
    }
    Label {
        visible: invite.visible && view.room >= 90
        width: parent.width
        text: "Share this link to invite someone to the call."
        color: Qt.rgba(1, 1, 1, 0.7)
        font.pixelSize: Theme.Compact
        horizontalAlignment: Text.AlignHCenter
        Accessible.role: Accessible.StaticText
    }
    Rectangle {
        id: invite
        // In a very low window, the link can still be copied in the call's bar.
        visible: !view.joins && view.state.link !== "" && view.room >= 62
        anchors.horizontalCenter: parent.horizontalCenter
        width: link.width + copy.width + 28
        height: 32
        radius: 8
        color: Qt.rgba(1, 1, 1, 0.1)

        Code {
            id: link
            x: 10
            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(implicitWidth, 360, view.width - 60)
            text: view.state.link
            color: "white"
        }
        IconButton {
            id: copy
            objectName: "copy-call-link"
            anchors.right: parent.right
            anchors.rightMargin: 6
            anchors.verticalCenter: parent.verticalCenter
            text: "Copy the link"
            symbol: "copy"
            size: 24
            iconSize: 13
            iconColor: "white"
            hoverColor: Qt.rgba(1, 1, 1, 0.15)
            onClicked: view.call.copyLink()
        }
    }
}
