import QtQuick
import velmo

// Starts calls in the open chat.
Row {
    id: buttons

    required property Home home
    required property ChatCalls chatCalls
    readonly property bool inCall: home.calls.call !== null
    // Whether the group is already in a call.
    readonly property bool joins: chatCalls.callLine !== ""

    spacing: 2

    IconButton {
        objectName: "voice-channel"
        readonly property bool joined: buttons.chatCalls.inChannel

        visible: buttons.chatCalls.hasChannel
        text: joined ? "Leave Voice Channel"
            : "Join Voice Channel: the group can join you, and the call starts when someone does"
        symbol: "radio"
        iconColor: joined ? Theme.green : Theme.textSecondary
        color: joined ? Qt.alpha(Theme.green, 0.15) : "transparent"
        onClicked: {
            if (joined)
                buttons.home.calls.leaveVoiceChannel();
            else
                buttons.home.calls.joinVoiceChannel(buttons.home.chat);
        }
    }
    IconButton {
        objectName: "call-voice"
        text: buttons.inCall ? "You're in a call" : buttons.joins ? "Join the Call" : "Voice Call"
        symbol: "phone"
        enabled: !buttons.inCall
        onClicked: buttons.home.calls.start(buttons.home.chat, false)
    }
    IconButton {
        id: more
        objectName: "call-menu"
        text: "Call options"
        symbol: "chevron-down"
        implicitWidth: 20
        iconSize: 12
        onClicked: menu.content.popup(more, 0, height + 4)
    }
    OnDemand {
        id: menu

        Menu {
            MenuItem {
                objectName: "call-direct"
                text: buttons.joins ? "Join the Call" : "Voice Call (up to 4)"
                symbol: "phone"
                enabled: !buttons.inCall
                onTriggered: buttons.home.calls.start(buttons.home.chat, false)
            }
            MenuItem {
                objectName: "call-group"
                text: "Group Call (up to 20)"
                symbol: "users"
                enabled: !buttons.inCall
                onTriggered: buttons.home.calls.start(buttons.home.chat, true)
            }
        }
    }
}
