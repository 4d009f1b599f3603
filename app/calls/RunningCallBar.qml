import QtQuick
import QtQuick.Layouts
import velmo

// The call that the user is in.
CallBar {
    id: bar

    required property Home home
    required property RunningCall call
    // Whether the call's screen is visible, and not covered by a page or another chat.
    required property bool inView
    readonly property Calls calls: home.calls
    readonly property var state: call.state
    // Whether the bar shows who is in the call, and for how long.
    readonly property bool tellsPeople: !state.server && state.onAir && !state.lacksMicrophone

    readonly property string status: {
        if (state.reconnecting)
            return "Connection lost. Reconnecting…";
        if (state.onAir && state.lacksMicrophone)
            return "No mic: nobody hears you";
        if (state.server)
            return `Group call · ${state.others + 1} in the call`;
        if (state.voiceChannel)
            return "Voice channel · Connecting…";
        if (state.deserted)
            return "Waiting for others";
        return state.calling ? "Calling…" : "Connecting…";
    }

    // When BUTTON was pressed by keyboard, it keeps the focus, and the user can continue into the call from there.
    function showCall(button) {
        const byKeyboard = button.visualFocus;
        if (home.rowOfChat(bar.state.chat) >= 0)
            home.openChat(bar.state.chat);
        else
            home.closePage();
        calls.shown = true;
        if (byKeyboard)
            button.forceActiveFocus(Qt.TabFocusReason);
        home.show();
    }

    objectName: "call-bar"
    symbol: state.server ? "users" : state.voiceChannel ? "radio" : "phone"

    Clickable {
        id: way
        objectName: "call-bar-text"
        text: bar.state.title
        hoverColor: "transparent"
        Accessible.description: bar.tellsPeople ? people.words : bar.status
        onClicked: bar.showCall(way)
        Layout.fillWidth: true

        contentItem: CallBarText {
            title: bar.state.title
            line: bar.tellsPeople ? "" : bar.status
            details: Item {
                visible: bar.tellsPeople
                anchors.fill: parent
                clip: true

                PeopleLine {
                    id: people
                    width: parent.width
                    call: bar.call
                    prefix: bar.state.voiceChannel ? "Voice channel · " : ""
                    ticks: bar.tellsPeople
                }
            }
        }
    }
    IconButton {
        objectName: "call-invite"
        visible: bar.state.link !== "" && !bar.state.voiceChannel && !(bar.state.server && bar.state.inChat)
        text: "Invite someone to this call with its link"
        symbol: "link"
        size: 30
        iconSize: 14
        iconColor: Theme.text
        color: Theme.fill
        hoverColor: Qt.alpha(Theme.text, 0.12)
        onClicked: bar.call.copyLink()
    }
    MicrophoneButton {
        objectName: "call-mic"
        on: bar.state.mic
        missing: bar.state.lacksMicrophone
        onClicked: bar.call.setMicrophone(!on)
    }
    IconButton {
        id: size
        objectName: "call-size"
        text: bar.inView ? "Minimize call" : "Show call"
        symbol: bar.inView ? "minimize-2" : "maximize-2"
        size: 30
        iconSize: 14
        iconColor: Theme.text
        color: Theme.fill
        hoverColor: Qt.alpha(Theme.text, 0.12)
        onClicked: {
            if (bar.inView)
                bar.calls.shown = false;
            else
                bar.showCall(size);
        }
    }
    HangUpButton {
        objectName: "call-leave"
        call: bar.call
    }
}
