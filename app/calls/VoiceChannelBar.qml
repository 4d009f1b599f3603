import QtQuick
import QtQuick.Layouts
import velmo

// The user is alone in a group's voice channel.
CallBar {
    id: bar

    required property Home home
    readonly property Calls calls: home.calls

    objectName: "voice-bar"
    symbol: "radio"

    Clickable {
        objectName: "voice-bar-text"
        text: bar.calls.voiceChannelTitle
        hoverColor: "transparent"
        Accessible.description: words.line
        onClicked: bar.home.openChat(bar.calls.voiceChannel)
        Layout.fillWidth: true

        contentItem: CallBarText {
            id: words
            title: bar.calls.voiceChannelTitle
            line: "Voice channel · Waiting for someone to join"
        }
    }
    MicrophoneButton {
        objectName: "voice-mic"
        on: !bar.calls.voiceChannelMuted
        onClicked: bar.calls.muteVoiceChannel(on)
    }
    IconButton {
        objectName: "voice-leave"
        text: "Leave voice channel"
        symbol: "phone-off"
        size: 30
        iconSize: 14
        iconColor: "white"
        color: Theme.red
        hoverColor: Qt.lighter(Theme.red, 1.08)
        onClicked: bar.calls.leaveVoiceChannel()
    }
}
